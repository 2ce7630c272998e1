// The pictures behind a decision: a still, or the capture helper's live frames. One is decoded at a time, and only the
// newest waits.

import type { Backdrop } from "../../../shared/channels/clinic/automation.ts";
import type { Rect } from "../../../shared/chrome/chromeGeometry.ts";
import { root } from "../../shared/dom.ts";
import { within } from "../../shared/timing.ts";
import { countBlank } from "./consoleLines.ts";
import { type BackdropFrame, held, windowSize } from "./frames.ts";
import { refreshGlass } from "./layGlass.ts";
import { decodePicture, imageLooksBlank, isPicture, isPlace } from "./pictures.ts";

const DECODE_LIMIT_MS = 1000;
/** A picture that was replaced may still be drawn for a moment. */
const RELEASE_AFTER_MS = 1000;
const COPIES_LAST_MS = 500;

interface Waiting {
  dataUrl: string;
  rect: Rect;
  live: boolean;
}

let lastSeq = -1;
let waiting: Waiting | null = null;
let decoding = false;
/** Raised whenever what is being decoded is no longer wanted. */
let epoch = 0;
let copiesMadeAtMs = Number.NEGATIVE_INFINITY;

export function takeDecisionBackdrop(message: Backdrop): void {
  if (root.dataset.hud !== "on") return;
  if ("clear" in message) {
    dropDecisionFrame();
    refreshGlass();
    return;
  }
  const { dataUrl, rect, seq = Number.NaN } = message;
  const live = Number.isFinite(seq);
  // A still that comes after a live frame is the older of the two.
  if (!isPicture(dataUrl) || (live ? seq <= lastSeq : lastSeq >= 0)) return;
  if (live) lastSeq = seq;
  waiting = { dataUrl, rect: isPlace(rect) ? rect : { x: 0, y: 0, ...windowSize() }, live };
  if (!decoding) void decodeWaiting();
}

/** The next decision starts afresh, and takes a still again. */
export function dropDecisionFrame(): void {
  hold(null);
  lastSeq = -1;
  waiting = null;
  epoch += 1;
}

async function decodeWaiting(): Promise<void> {
  decoding = true;
  for (let next = waiting; next; next = waiting) {
    waiting = null;
    await decode(next).catch(() => {});
  }
  decoding = false;
}

async function decode({ dataUrl, rect, live }: Waiting): Promise<void> {
  const startedIn = epoch;
  // Eight times a second, the styles get a short address in place of the whole picture.
  const url = live ? URL.createObjectURL(blobOf(dataUrl)) : dataUrl;
  const drawable = await within(decodePicture(url), DECODE_LIMIT_MS);
  const blank = drawable !== null && imageLooksBlank(drawable);
  if (blank) countBlank("decision");
  if (!drawable || blank || startedIn !== epoch) return URL.revokeObjectURL(url);

  const copies = live && performance.now() - copiesMadeAtMs < COPIES_LAST_MS ? held.decision?.copies : undefined;
  if (live && !copies) copiesMadeAtMs = performance.now();
  hold({ url, rect, drawable, live, copies });
  refreshGlass();
}

function hold(frame: BackdropFrame | null): void {
  const replaced = held.decision;
  if (replaced?.live) setTimeout(() => URL.revokeObjectURL(replaced.url), RELEASE_AFTER_MS);
  held.decision = frame;
}

function blobOf(dataUrl: string): Blob {
  const [, type, base64 = ""] = dataUrl.split(/^data:|;base64,/);
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at += 1) bytes[at] = text.charCodeAt(at);
  return new Blob([bytes], { type });
}
