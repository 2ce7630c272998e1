import type { BrowserWindow } from "electron";
import { log } from "../../base/log.ts";
import { desktop } from "../../platform/desktop.ts";
import { nativeHandleString } from "../../platform/ownWindow.ts";
import { overlay } from "../current.ts";

export const WDA_EXCLUDEFROMCAPTURE = 0x11;
const WS_EX_LAYERED = 0x80000;

const toldOf = new WeakSet<BrowserWindow>();

/** Makes sure that Windows has taken the content protection of the overlay's window. */
export function keepOutOfCaptures(window: BrowserWindow): void {
  const hwnd = nativeHandleString(window);
  window.setContentProtection(true);
  const before = desktop().displayAffinity(hwnd);
  if (!desktop().isVisible(hwnd) || before === null || before === WDA_EXCLUDEFROMCAPTURE) return;
  // Windows refuses the flag on some transparent windows until their layered style was set anew.
  relayerWindow(window);
  window.setContentProtection(false);
  window.setContentProtection(true);
  if (toldOf.has(window)) return;
  toldOf.add(window);
  const after = desktop().displayAffinity(hwnd);
  log("overlay", `capture flag refused on the ${overlay.chrome} chrome (${hex(before)}); re-armed: ${hex(after)}`);
}

/** Takes the window's layered style off and puts it back; false when it has none. */
function relayerWindow(window: BrowserWindow): boolean {
  const hwnd = nativeHandleString(window);
  const style = desktop().extendedStyle(hwnd) ?? 0;
  if (!window.isVisible() || (style & WS_EX_LAYERED) === 0) return false;
  desktop().setExtendedStyle(hwnd, style & ~WS_EX_LAYERED);
  return desktop().setExtendedStyle(hwnd, style);
}

function hex(affinity: number | null): string {
  return affinity === null ? "unreadable" : `0x${affinity.toString(16)}`;
}
