// Whether a picture of the screen is all but black, as captures are while the screen is locked or asleep.
import { clamp } from "../clamp.ts";

export const BLANK_FRAME_MAX_CHANNEL = 12;
export const BLANK_PROBE_WIDTH = 64;
/** A JPEG of nothing is small: a larger one isn't even decoded. */
export const BLANK_JPEG_MAX_BYTES = 65_536;

export type PageBlankLane = "decision" | "progress" | "seed";
export const PAGE_BLANK_LINE = /^\[hud\] backdrop page=blank lane=(decision|progress|seed) n=(\d{1,4})$/;

/** The size to which a picture is reduced for the test. */
export function blankProbeSize(width: number, height: number): { width: number; height: number } {
  const measure = (value: number) => (Number.isFinite(value) && value > 0 ? value : 1);
  const probeWidth = Math.max(1, Math.min(BLANK_PROBE_WIDTH, Math.round(measure(width))));
  return { width: probeWidth, height: Math.max(1, Math.round((measure(height) * probeWidth) / measure(width))) };
}

/** Four bytes a pixel, the colours first and in any order. */
export function bitmapLooksBlank(
  pixels: ArrayLike<number>,
  width: number,
  height: number,
  maxChannel = BLANK_FRAME_MAX_CHANNEL,
): boolean {
  const bytes = width * height * 4;
  if (![width, height].every((side) => Number.isInteger(side) && side > 0) || pixels.length < bytes) return false;
  for (let at = 0; at < bytes; at += 1) if (at % 4 !== 3 && (pixels[at] ?? 0) > maxChannel) return false;
  return true;
}

/** How the overlay's page tells of the blank pictures that it dropped. */
export function pageBlankLine(lane: PageBlankLane, n: number): string {
  const count = Number.isFinite(n) ? clamp(Math.floor(n), 1, 9999) : 1;
  return `[hud] backdrop page=blank lane=${lane} n=${count}`;
}
