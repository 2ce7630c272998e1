import { every } from "../../../base/time/timing.ts";
import { nativeHandleString } from "../../../platform/ownWindow.ts";
import { windowOf } from "../../../webApp/windows.ts";
import { currentOverlayGeneration, liveOverlayWindow, overlayIsAgentChrome } from "../../current.ts";
import { hudTrace } from "../../trace/hudTrace.ts";
import { keepOnDisplay, physicalBounds } from "../bounds.ts";
import { personIsAtOverlay } from "../clickThrough.ts";
import { placeJustAbove, shouldRaise, taskbarOverWindowNow, zOrderNow } from "./zOrder.ts";

export const OVERLAY_TOP_LEVEL = "screen-saver";
const OVERLAY_Z_CHECK_MS = 1000;
const OVERLAY_Z_LOG_MAX = 4;

let stopGuard: (() => void) | null = null;
/** What was already told of the current owner's window. */
let told = { generation: -1, raises: 0, held: false };

/** Keeps the agent chrome over its whole display, and above the taskbar, for as long as its window is there. */
export function guardPlace(): void {
  stopGuard ??= every(OVERLAY_Z_CHECK_MS, () => {
    const window = liveOverlayWindow();
    if (!window) return stopGuardingPlace();
    if (overlayIsAgentChrome()) keepOnDisplay(window);
    keepOverlayAboveTaskbar("tick");
  });
}

export function overlayZGuardActive(): boolean {
  return stopGuard !== null;
}

export function stopGuardingPlace(): void {
  stopGuard?.();
  stopGuard = null;
}

/** Whenever the overlay has risen: the pointer goes over everything. */
export function liftAgentPointer(): void {
  const pointer = windowOf("pointer");
  if (pointer?.isVisible()) pointer.setAlwaysOnTop(true, OVERLAY_TOP_LEVEL);
}

/** The taskbar is a topmost window itself and may end up over ours. A person at the overlay, or in a menu, comes first. */
export function keepOverlayAboveTaskbar(why: "show" | "tick" | "focus"): void {
  const window = liveOverlayWindow();
  if (!window || !overlayIsAgentChrome() || !window.isVisible() || personIsAtOverlay()) return;
  const hwnd = nativeHandleString(window);
  const rect = physicalBounds(window);
  const read = zOrderNow(hwnd, rect);
  if (told.generation !== currentOverlayGeneration()) {
    told = { generation: currentOverlayGeneration(), raises: 0, held: false };
    hudTrace("hud", `zorder level=${OVERLAY_TOP_LEVEL} taskbar=${read.taskbar} why=${why}`);
  }
  if (shouldRaise(read)) {
    placeJustAbove(hwnd, read.taskbarHwnd);
    liftAgentPointer();
    told.raises += 1;
    if (told.raises > OVERLAY_Z_LOG_MAX) return;
    hudTrace("hud", `zorder taskbar=above action=raised result=${taskbarOverWindowNow(hwnd, rect)} why=${why}`);
  } else if (read.taskbar === "above" && read.popup && !told.held) {
    told.held = true;
    const popup = read.popup.replace(/[^\w.#-]/g, "").slice(0, 48);
    hudTrace("hud", `zorder taskbar=above action=held popup=${popup} why=${why}`);
  }
}
