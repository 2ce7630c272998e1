// The pictures under notch and tab while a run goes on: the seed, then the engine's own frames.

import type { LiveBackdrop } from "../../../shared/channels/clinic/automation.ts";
import type { PageBlankLane } from "../../../shared/chrome/blankFrame.ts";
import { root } from "../../shared/dom.ts";
import { pause } from "../../shared/timing.ts";
import { countBlank } from "./consoleLines.ts";
import { coversWindow } from "./fillRules.ts";
import { type BackdropFrame, held, placeOf, windowSize } from "./frames.ts";
import { refreshGlass } from "./layGlass.ts";
import { decodePicture, imageLooksBlank, isPicture, isPlace } from "./pictures.ts";

/** By then the screen has long since changed. */
const SEED_LIFE_MS = 45_000;
const FROST_FADE_MS = 360;

const firstFrames = Promise.withResolvers<void>();
const seedDone = Promise.withResolvers<void>();
let lastSeq = -1;
/** Raised whenever the pictures that are still loading are no longer wanted. */
let epoch = 0;

/** Null drops what an earlier owner's run has left. */
export async function takeLiveBackdrop(message: LiveBackdrop | null): Promise<void> {
  if (message === null) {
    epoch += 1;
    lastSeq = -1;
    held.ground = null;
    lay(null);
  } else if (message.seed) {
    await applyGlassSeed(message).finally(seedDone.resolve);
  } else {
    const seq = Number.isFinite(message.seq) ? message.seq : lastSeq + 1;
    const frame = await load(message, "progress");
    if (!frame || seq < lastSeq) return;
    lastSeq = seq;
    lay({ ...frame, live: true });
  }
}

/** The page has drawn its first state; answers when the seed lies under it, or won't. */
export function firstFramesAreOver(): Promise<void> {
  firstFrames.resolve();
  return seedDone.promise;
}

async function applyGlassSeed(message: LiveBackdrop): Promise<void> {
  const startedIn = epoch;
  const frame = await load(message, "seed");
  if (!frame) return;
  await firstFrames.promise;
  if (lastSeq >= 0 || startedIn !== epoch) return;
  const frost = held.mode === "frost";
  if (frost) delete root.dataset.firstPaint;
  const seed = { ...frame, seed: true };
  lay(seed);
  setTimeout(() => held.live === seed && lay(null), SEED_LIFE_MS);
  if (frost) await pause(FROST_FADE_MS);
  else for (let drawn = 0; drawn < 2; drawn += 1) await new Promise(requestAnimationFrame);
}

async function load(message: LiveBackdrop, lane: PageBlankLane): Promise<BackdropFrame | null> {
  if ("none" in message || !isPicture(message.dataUrl) || !isPlace(message.rect)) return null;
  const startedIn = epoch;
  const drawable = await decodePicture(message.dataUrl);
  const blank = drawable !== null && imageLooksBlank(drawable);
  if (blank) countBlank(lane);
  return drawable && !blank && startedIn === epoch ? { url: message.dataUrl, rect: message.rect, drawable } : null;
}

function lay(frame: BackdropFrame | null): void {
  held.live = frame;
  if (frame && coversWindow(placeOf(frame), windowSize())) {
    held.ground = frame;
    held.groundsSoFar += 1;
  }
  refreshGlass();
}
