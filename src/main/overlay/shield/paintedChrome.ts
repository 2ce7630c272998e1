// The frame around the display is clear nearly everywhere. Its page reports where it is not.
import type { BrowserWindow } from "electron";
import { chromeFloorRects, type Rect, sanitizeChromeRects } from "../../../shared/chrome/chromeGeometry.ts";
import { liveOverlayWindow, overlayIsAgentChrome } from "../current.ts";
import { toPhysical } from "../window/bounds.ts";

/** A part of the screen that one of our windows covers, in physical pixels. */
export interface CoveredRect {
  kind: string;
  left: number;
  top: number;
  width: number;
  height: number;
}

const reported = new WeakMap<BrowserWindow, Rect[] | null>();

export function noteOverlayChromeRects(rects: unknown): void {
  const window = liveOverlayWindow();
  if (!window) return;
  const { width, height } = window.getBounds();
  reported.set(window, sanitizeChromeRects(rects, width, height));
}

/** Null for a window that has to be taken as a whole. */
export function paintedChromeRects(window: BrowserWindow): CoveredRect[] | null {
  const rects = reported.get(window);
  if (!rects?.length || !overlayIsAgentChrome()) return null;
  const bounds = window.getBounds();
  return [...chromeFloorRects(bounds.width, bounds.height), ...rects].map((rect) => {
    // The shell converts whole numbers only.
    const dip = outward({ ...rect, x: bounds.x + rect.x, y: bounds.y + rect.y });
    const { x, y, width, height } = toPhysical(window, dip);
    return { kind: "chrome", left: x, top: y, width, height };
  });
}

function outward({ x, y, width, height }: Rect): Rect {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  return { x: left, y: top, width: Math.ceil(x + width) - left, height: Math.ceil(y + height) - top };
}
