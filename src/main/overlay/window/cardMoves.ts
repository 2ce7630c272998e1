import { liveOverlayWindow, overlay } from "../current.ts";
import { OVERLAY_HEIGHT, OVERLAY_WIDTH, setWindowBounds } from "./bounds.ts";
import { followPointer } from "./overScreen.ts";

const MAX_OVERLAY_GROW = 450;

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

export function startOverlayDrag(): void {
  const window = liveOverlayWindow();
  if (!window || overlay.chrome === "agent") return;
  endOverlayDrag();
  stopDrag = followPointer(window, () =>
    overlay.chrome === "agent" ? null : { width: OVERLAY_WIDTH, height: OVERLAY_HEIGHT + grow },
  );
}

export function endOverlayDrag(): void {
  stopDrag?.();
  stopDrag = null;
}
