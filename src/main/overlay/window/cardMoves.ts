import { screen } from "electron";
import { every } from "../../base/timing.ts";
import { liveOverlayWindow, overlay } from "../current.ts";
import { OVERLAY_HEIGHT, OVERLAY_WIDTH, setWindowBounds } from "./bounds.ts";

const MAX_OVERLAY_GROW = 450;
const DRAG_TICK_MS = 16;

let grow = 0;
let stopDrag: (() => void) | null = null;

/**
 * Grows the card upwards by what its question still lacks; 0 gives it its own height back. The agent chrome has room
 * enough.
 */
export function setOverlayGrow(extraPx: number): void {
  const window = liveOverlayWindow();
  if (!window) return;
  if (overlay.chrome === "agent") {
    grow = 0;
    return;
  }
  const next = extraPx > 0 ? Math.min(MAX_OVERLAY_GROW, grow + Math.round(extraPx)) : 0;
  if (next === grow) return;
  grow = next;
  const { x, y, width, height } = window.getBounds();
  setWindowBounds(window, { x, y: y + height - (OVERLAY_HEIGHT + grow), width, height: OVERLAY_HEIGHT + grow });
}

/** A new window starts at its own height. */
export function forgetOverlayGrow(): void {
  grow = 0;
}

/** Moves the card with the pointer, read here because the pointer is faster than the window under it. */
export function startOverlayDrag(): void {
  const window = liveOverlayWindow();
  if (!window || overlay.chrome === "agent") return;
  endOverlayDrag();
  const from = screen.getCursorScreenPoint();
  const start = window.getBounds();
  stopDrag = every(DRAG_TICK_MS, () => {
    if (window.isDestroyed() || overlay.chrome === "agent") return endOverlayDrag();
    const to = screen.getCursorScreenPoint();
    // The size goes with it: on scaled displays a window that is only moved grows by a pixel now and then.
    window.setBounds({
      x: start.x + to.x - from.x,
      y: start.y + to.y - from.y,
      width: OVERLAY_WIDTH,
      height: OVERLAY_HEIGHT + grow,
    });
  });
}

export function endOverlayDrag(): void {
  stopDrag?.();
  stopDrag = null;
}
