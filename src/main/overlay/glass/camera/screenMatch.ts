// On some workstations the capture helper films an old picture, or another desktop. A second camera tells.
import { type BrowserWindow, type NativeImage, nativeImage, screen } from "electron";
import {
  chromeMaskFractions,
  compareGrids,
  type FrameVerdict,
  fracRectOf,
  gridBrightness,
  MATCH_COLS,
  MATCH_ROWS,
  maskCells,
} from "../../../../shared/chrome/frameMatch.ts";
import { paintedChromeRects } from "../../shield/paintedChrome.ts";
import { toPhysical } from "../../window/bounds.ts";
import { grabDisplay, nativeImageLooksBlank } from "../pictures.ts";
import { type LiveFrame, sameEdges } from "./helperProtocol.ts";

const MATCH_GRAB_WIDTH = 320;

/**
 * Both pictures are reduced to the same coarse grid of brightness and compared cell by cell.
 * Whatever prevents a fair comparison gives "unknown", not a mismatch.
 */
export async function verifyLiveFrameAgainstScreen(window: BrowserWindow, frame: LiveFrame): Promise<FrameVerdict> {
  const display = screen.getDisplayMatching(window.getBounds());
  const area = toPhysical(null, display.bounds);
  if (!sameEdges(frame.monitor, area)) return "unknown";
  // Keeps the display's shape: 1920 by 1080 is grabbed at 320 by 180. There is at least one pixel
  // row for each row of the grid.
  const height = Math.max(MATCH_ROWS, Math.round((area.height * MATCH_GRAB_WIDTH) / area.width));
  const grab = await grabDisplay(display, { width: MATCH_GRAB_WIDTH, height });
  // The window may have been closed during the grab, and its bounds are needed no more than its
  // painted parts once it is gone.
  if (!grab || window.isDestroyed() || nativeImageLooksBlank(grab)) return "unknown";
  const painted = (paintedChromeRects(window) ?? []).flatMap((rect) => fracRectOf(rect, area) ?? []);
  // Cells under the overlay's own parts are left out, as the two pictures may differ there.
  const skip = maskCells([...chromeMaskFractions(area.width, area.height), ...painted]);
  return compareGrids(gridOf(nativeImage.createFromBuffer(frame.jpeg)), gridOf(grab), skip);
}

function gridOf(image: NativeImage): number[] | null {
  return gridBrightness(image.resize({ width: MATCH_COLS, height: MATCH_ROWS, quality: "good" }).toBitmap());
}
