import { BrowserWindow, type BrowserWindowConstructorOptions } from "electron";
import type { WindowRole } from "../../shared/channels/channel.ts";
import { log, messageOf } from "../base/log.ts";
import { ownPageUrl, pageApiScript } from "./ownPages.ts";
import { watchLoad } from "./pageLoad.ts";
import { takeRole } from "./windows.ts";

/** What a window shows until its page has painted: the ground of our own pages. */
export const PAGE_GROUND = "#f4f0e6";

/** A window of the program: its page is isolated and sandboxed, and finds the page API, a narrower one, or none. */
export function openWindow(
  role: WindowRole,
  options: BrowserWindowConstructorOptions,
  pageApi: string | null = "corvaneTarnel",
): BrowserWindow {
  const window = new BrowserWindow({
    ...options,
    webPreferences: {
      zoomMode: zoomModeOf(role, options),
      ...options.webPreferences,
      ...(pageApi && { preload: pageApiScript(pageApi) }),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
    },
  });
  window.webContents.on("preload-error", (_event, _path, error) => {
    log("windows", `the page API did not load: ${messageOf(error)}`);
  });
  watchLoad(window.webContents);
  takeRole(role, window);
  return window;
}

/** Electron shares zoom among all windows of one host, and our own pages have but one. A card is cut to its page's size. */
function zoomModeOf(role: WindowRole, { frame }: BrowserWindowConstructorOptions): string {
  if (frame === false) return "disabled";
  return role === "main" ? "default" : "isolated";
}

/** A window that shows one of the program's own pages. */
export function openOwnPage(role: WindowRole, page: string, options: BrowserWindowConstructorOptions): BrowserWindow {
  const window = openWindow(role, options);
  showOwnPage(window, page);
  return window;
}

export function showOwnPage(window: BrowserWindow, page: string, question: Record<string, string> = {}): void {
  const address = `${ownPageUrl(page)}?${new URLSearchParams(question)}`;
  window.loadURL(address).catch((error) => log("windows", `${page} did not load: ${messageOf(error)}`));
}
