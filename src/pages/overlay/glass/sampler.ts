// Reads the screen's colours under a decision's words.
import { type Rect, rectCovers } from "../../../shared/chrome/chromeGeometry.ts";
import { type Colour, type HudGlass, nextHudGlass } from "../../shared/liftRules.ts";
import { type BackdropFrame, placeOf } from "./frames.ts";
import { readPixels } from "./pictures.ts";

const SAMPLE_LASTS_MS = 500;
/** About what the blur leaves of the screen's details. */
const CELL_PX = 12;

let last: { glass: HudGlass; frame: BackdropFrame; words: string; atMs: number } | null = null;

/** Null when the frame doesn't lie under all the words: nothing is known of the screen there. */
export function sampleHudGlass(frame: BackdropFrame, card: HTMLElement): HudGlass | null {
  const [place, rects] = [placeOf(frame), hudTextRects(card)];
  const words = JSON.stringify(rects);
  // Words that have moved stand over other colours, however fresh the last sample is.
  const isRecent = frame.live && performance.now() - Number(last?.atMs) < SAMPLE_LASTS_MS;
  if (last?.words === words && (last.frame === frame || isRecent)) return last.glass;
  const inSight = rects.filter(({ y, height }) => y >= 0 && y + height <= window.innerHeight);
  if (inSight.length === 0 || !inSight.every((rect) => rectCovers(place, rect))) return null;
  const rows = inSight.map((rect) => coloursUnder(rect, frame, place));
  last = { glass: nextHudGlass(rows, last?.glass ?? null), frame, words, atMs: performance.now() };
  return last.glass;
}

export function forgetHudGlass(): void {
  last = null;
}

/** The lines of every text that shows, and the fields for a typed answer. */
function hudTextRects(card: HTMLElement): Rect[] {
  const rects = [...card.querySelectorAll("input")].map((field) => field.getBoundingClientRect());
  const texts = document.createTreeWalker(card, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    if (!node.textContent?.trim()) continue;
    range.selectNode(node);
    rects.push(...range.getClientRects());
  }
  return rects.filter(({ width, height }) => width >= 2 && height >= 2);
}

function coloursUnder(rect: Rect, { drawable }: BackdropFrame, place: Rect): Colour[] {
  const [across, down] = [drawable.width / place.width, drawable.height / place.height];
  const part = {
    x: (rect.x - place.x) * across,
    y: (rect.y - place.y) * down,
    width: rect.width * across,
    height: rect.height * down,
  };
  const cells = Math.ceil(rect.width / CELL_PX);
  const pixels = readPixels(drawable, part, cells, 1);
  return Array.from({ length: cells }, (_, cell) => [
    pixels[4 * cell] ?? 0,
    pixels[4 * cell + 1] ?? 0,
    pixels[4 * cell + 2] ?? 0,
  ]);
}
