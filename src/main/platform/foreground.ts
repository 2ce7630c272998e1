import type { ForegroundOwner, WindowHandle } from "./contract.ts";
import { desktop } from "./desktop.ts";

const altKey = 0x12;

interface ForegroundClimb {
  /** Whether the window holds the foreground now. */
  ok: boolean;
  /** The last rung that was tried. */
  method: "plain" | "unlock-alt" | "attach-input" | null;
}

/**
 * Brings a window to the front. Windows refuses that to a program that isn't in front itself; each rung is a stronger
 * way of asking, and `mayGoOn` is heard before each.
 */
export async function forceForeground(
  hwnd: WindowHandle,
  mayGoOn = () => true,
  { noKeys = false } = {},
): Promise<ForegroundClimb> {
  const rungs: [method: ForegroundClimb["method"], ask: () => Promise<boolean>][] = [
    ["plain", () => desktop().setForeground(hwnd)],
    ["unlock-alt", async () => desktop().pressChord([altKey]) && desktop().setForeground(hwnd)],
    ["attach-input", () => desktop().setForegroundAttached(hwnd)],
  ];
  let tried: ForegroundClimb["method"] = null;
  for (const [method, ask] of rungs) {
    if (noKeys && method === "unlock-alt") continue;
    if (!mayGoOn()) break;
    if (await ask()) return { ok: true, method };
    tried = method;
  }
  return { ok: false, method: tried };
}

/** The same for one of the program's own windows, for callers that go on whatever comes of it. */
export async function forceForegroundOwnWindow(
  hwnd: WindowHandle,
  mayGoOn: () => boolean,
  options: { noKeys?: boolean } = {},
): Promise<ForegroundClimb> {
  try {
    return await forceForeground(hwnd, mayGoOn, options);
  } catch {
    return { ok: false, method: null };
  }
}

/** The window in front and whose it is; null when there is none, or none can be seen. */
export function foregroundOwner(): ForegroundOwner | null {
  const window = desktop().findWindow(desktop().getForegroundWindow());
  return window && { hwnd: window.hwnd, pid: window.pid, exe: window.exe };
}

const WS_EX_TOPMOST = 0x8;

/** Whether the window always stays above the others. */
export function isTopmost(hwnd: WindowHandle): boolean {
  return ((desktop().extendedStyle(hwnd) ?? 0) & WS_EX_TOPMOST) !== 0;
}
