// Whether a picture shows what is really on the screen: both are compared as coarse grids of brightness, leaving out the
// cells that our own chrome may cover.
import { CHROME_FLOOR_ISLAND, CHROME_FLOOR_TAB, maxLineWidth, type Rect } from "./chromeGeometry.ts";

export const MATCH_COLS = 32;
export const MATCH_ROWS = 18;
export const MATCH_FAR_DELTA = 0.22;
export const MATCH_MISMATCH_SHARE = 0.35;
export const MATCH_MISMATCH_MEAN = 0.3;
export const MATCH_OK_SHARE = 0.12;
export const MATCH_OK_MEAN = 0.1;
export const MATCH_MIN_CELLS = 24;

const EDGE_BAND_PX = 72;
const SKIRT_PX = 162;

export type FrameVerdict = "match" | "mismatch" | "unknown";
/** In fractions of a display. */
export type FracRect = Rect;

export function compareGrids(picture: number[] | null, screen: number[] | null, skip?: Uint8Array): FrameVerdict {
  if (!picture || !screen || picture.length !== screen.length) return "unknown";
  const differences = picture
    .map((brightness, cell) => Math.abs(brightness - Number(screen[cell])))
    .filter((difference, cell) => !skip?.[cell] && Number.isFinite(difference));
  if (differences.length < MATCH_MIN_CELLS) return "unknown";
  const share = differences.filter((difference) => difference > MATCH_FAR_DELTA).length / differences.length;
  const mean = differences.reduce((sum, difference) => sum + difference) / differences.length;
  if (share >= MATCH_MISMATCH_SHARE || mean >= MATCH_MISMATCH_MEAN) return "mismatch";
  return share <= MATCH_OK_SHARE && mean <= MATCH_OK_MEAN ? "match" : "unknown";
}

/** Of a picture that has one pixel a cell, four bytes each. */
export function gridBrightness(pixels: ArrayLike<number>, cols = MATCH_COLS, rows = MATCH_ROWS): number[] | null {
  if (![cols, rows].every((side) => Number.isInteger(side) && side > 0) || pixels.length < cols * rows * 4) return null;
  const byte = (at: number) => pixels[at] ?? 0;
  return Array.from({ length: cols * rows }, (_, i) => (byte(4 * i) + byte(4 * i + 1) + byte(4 * i + 2)) / 765);
}

/** Where the chrome may lie on a display of so many physical pixels: edges, island, tab, and a decision at the centre. */
export function chromeMaskFractions(width: number, height: number): FracRect[] {
  if (!(width > 0 && height > 0)) return [];
  const across = (px: number) => Math.min(1, px / width);
  const down = (px: number) => Math.min(1, px / height);
  const [side, edge] = [across(EDGE_BAND_PX), down(EDGE_BAND_PX)];
  const island = across(CHROME_FLOOR_ISLAND.width + 2 * SKIRT_PX);
  const tab = across(maxLineWidth(Number.POSITIVE_INFINITY) + CHROME_FLOOR_TAB.shoulders + 2 * SKIRT_PX);
  const tabHeight = down(CHROME_FLOOR_TAB.height + SKIRT_PX);
  return [
    { x: 0, y: 0, width: 1, height: edge },
    { x: 0, y: 1 - edge, width: 1, height: edge },
    { x: 0, y: 0, width: side, height: 1 },
    { x: 1 - side, y: 0, width: side, height: 1 },
    { x: (1 - island) / 2, y: 0, width: island, height: down(CHROME_FLOOR_ISLAND.height + SKIRT_PX) },
    { x: (1 - tab) / 2, y: 1 - tabHeight, width: tab, height: tabHeight },
    { x: 0.19, y: 0.22, width: 0.62, height: 0.56 },
  ];
}

/** The part of the display that a rectangle covers; null for one beside it. */
export function fracRectOf(
  rect: { left: number; top: number; width: number; height: number },
  display: Rect,
): FracRect | null {
  if (!(display.width > 0 && display.height > 0)) return null;
  const x = Math.max(0, (rect.left - display.x) / display.width);
  const y = Math.max(0, (rect.top - display.y) / display.height);
  const right = Math.min(1, (rect.left + rect.width - display.x) / display.width);
  const bottom = Math.min(1, (rect.top + rect.height - display.y) / display.height);
  return right > x && bottom > y ? { x, y, width: right - x, height: bottom - y } : null;
}

/** 1 for every cell that a mask touches at all. */
export function maskCells(masks: FracRect[], cols = MATCH_COLS, rows = MATCH_ROWS): Uint8Array {
  const skip = new Uint8Array(cols * rows);
  for (const { x, y, width, height } of masks.filter((mask) => mask.width > 0 && mask.height > 0)) {
    const [from, to] = [Math.max(0, Math.floor(x * cols)), Math.min(cols, Math.max(0, Math.ceil((x + width) * cols)))];
    for (let row = Math.max(0, Math.floor(y * rows)); row < Math.min(rows, Math.ceil((y + height) * rows)); row += 1) {
      skip.fill(1, row * cols + from, row * cols + to);
    }
  }
  return skip;
}
