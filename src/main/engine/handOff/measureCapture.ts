import { screen } from "electron";
import type { WindowHandle } from "../../platform/contract.ts";
import { desktop } from "../../platform/desktop.ts";
import type { MeasuredCapture } from "../rows/schedule/scheduleSidecar.ts";

/** How wide the engine's picture of the PMS window is, and how much Windows enlarges what lies on that display. */
export function measureCapture(hwnd: WindowHandle | null): MeasuredCapture {
  const rect = hwnd === null ? null : desktop().windowRect(hwnd);
  if (!rect) {
    const scales = screen.getAllDisplays().map(({ scaleFactor }) => scaleFactor);
    return { measuredCaptureWidth: 0, measuredDpiScale: Math.max(1, ...scales) };
  }
  // Only Windows has physical pixels of another size.
  const bounds = screen.screenToDipRect ? screen.screenToDipRect(null, rect) : rect;
  const { scaleFactor } = screen.getDisplayMatching(bounds);
  return { measuredCaptureWidth: rect.width, measuredDpiScale: Math.max(1, scaleFactor) };
}
