// What the windows that lie over other programs have in common.

import { type BrowserWindow, type BrowserWindowConstructorOptions, type Size, screen } from "electron";
import { every } from "../../base/time/timing.ts";

const DRAG_TICK_MS = 16;

/** Nothing but its page is seen of such a window. It is made hidden, and never takes the keyboard by itself. */
export const OVER_SCREEN = {
  show: false,
  frame: false,
  transparent: true,
  backgroundColor: "#00000000",
  alwaysOnTop: true,
  skipTaskbar: true,
  resizable: false,
  minimizable: false,
  maximizable: false,
  fullscreenable: false,
  focusable: false,
} satisfies BrowserWindowConstructorOptions;

/**
 * Moves the window with the pointer, read here because the pointer is faster than the window under it, for as long as
 * `size` answers; answers how to stop.
 */
export function followPointer(window: BrowserWindow, size: () => Size | null): () => void {
  const from = screen.getCursorScreenPoint();
  const start = window.getBounds();
  const stop = every(DRAG_TICK_MS, () => {
    const kept = window.isDestroyed() ? null : size();
    if (!kept) return stop();
    const to = screen.getCursorScreenPoint();
    // The size goes with it: on scaled displays a window that is only moved grows by a pixel now and then.
    window.setBounds({ x: start.x + to.x - from.x, y: start.y + to.y - from.y, ...kept });
  });
  return stop;
}
