// The window is clear, so its page has nothing to blur. The program sends it pictures of the screen; these it holds.
import type { Rect } from "../../../shared/chrome/chromeGeometry.ts";
import type { GlassMode } from "../../../shared/chrome/overlayState.ts";
import { snapToEdges } from "./fillRules.ts";

export interface BackdropFrame {
  url: string;
  /** Where it was taken, in the window's pixels. */
  rect: Rect;
  drawable: HTMLImageElement | HTMLCanvasElement;
  seed?: boolean;
  /** One of a stream: the next comes soon. */
  live?: boolean;
  filled?: { key: string; frame: BackdropFrame };
  copies?: BlurCopies;
}

/** They stand in for the blurs where there is no graphics card. */
export interface BlurCopies {
  soft: string;
  strong: string;
}

interface Held {
  /** Behind a decision, for as long as it shows. */
  decision: BackdropFrame | null;
  /** What the engine saw last, or the seed. */
  live: BackdropFrame | null;
  /** The newest live frame that covered the whole window, to go under those that don't. */
  ground: BackdropFrame | null;
  groundsSoFar: number;
  mode: GlassMode | null;
}

export const held: Held = { decision: null, live: null, ground: null, groundsSoFar: 0, mode: null };

export function frameInUse(): BackdropFrame | null {
  return held.decision ?? held.live;
}

export function windowSize(): { width: number; height: number } {
  return { width: window.innerWidth, height: window.innerHeight };
}

/** Where a frame is laid. */
export function placeOf({ rect }: BackdropFrame): Rect {
  return snapToEdges(rect, windowSize());
}
