import { CHROMIUM_BROWSER_EXES, enumerateChromiumBrowserWindows } from "../../platform/browsers.ts";
import type { WindowHandle } from "../../platform/contract.ts";
import { anyProcessWindowTitled, isElectronMockRunning, type PmsAvailability } from "./presence.ts";

export interface BrowserDetect {
  availability: PmsAvailability;
  /** The browser's window; null when its title is enough to find it. */
  hwnd: WindowHandle | null;
}

/** Looks for a PMS that runs in a browser tab: by the window's title, else by the address in it. */
export async function detectBrowserWindow(titlePattern: string, urlHostPattern: string): Promise<BrowserDetect> {
  if (anyProcessWindowTitled(CHROMIUM_BROWSER_EXES, titlePattern)) return { availability: "real", hwnd: null };
  const windows = await enumerateChromiumBrowserWindows();
  const window = windows.find(({ urls }) => urls.some((url) => matchesHostPattern(url, urlHostPattern)));
  if (window) return { availability: "real", hwnd: window.hwnd };
  return { availability: isElectronMockRunning(titlePattern) ? "mock" : "none", hwnd: null };
}

export async function browserWindowAvailability(
  titlePattern: string,
  urlHostPattern: string,
): Promise<PmsAvailability> {
  return (await detectBrowserWindow(titlePattern, urlHostPattern)).availability;
}

/** Whether an address, as the address bar shows it, is on the host or one of its subdomains. */
export function matchesHostPattern(url: string, hostPattern: string): boolean {
  if (!url.trim() || !hostPattern) return false;
  try {
    return new RegExp(`^(?:https?://)?(?:[a-z0-9-]+\\.)*(?:${hostPattern})(?:[/:?#]|$)`, "i").test(url.trim());
  } catch {
    return false;
  }
}
