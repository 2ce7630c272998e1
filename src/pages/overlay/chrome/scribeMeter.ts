/*
 * Eases the scribe light towards the latest microphone level. setScribeLevel only moves the target
 * and starts the frame loop if none is running; the loop stops itself once it gets there.
 */
import { clamp } from "../../../shared/clamp.ts";
import { root } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";

const meter = byId("scribe");

const EASE_UP = 0.55;
const EASE_DOWN = 0.22;

let target = 0;
let shown = 0;
let frame = 0;

/** The light along the top edge is as long as the microphone is loud. */
export function setScribeLevel(level: number): void {
  if (root.dataset.agent !== "recording") return;
  // Lifts quiet sounds: a level of 0.1 becomes about 0.2, while 0 and 1 stay put. NaN counts as
  // silence.
  target = clamp(level || 0, 0, 1) ** 0.7;
  if (!frame) frame = requestAnimationFrame(ease);
}

export function resetScribeLevel(): void {
  if (target === 0 && shown === 0) return;
  cancelAnimationFrame(frame);
  [target, shown, frame] = [0, 0, 0];
  meter.style.setProperty("--scribe-level", "0");
}

function ease(): void {
  const left = target - shown;
  // Easing alone would only creep closer, so the last 0.002 is jumped and the loop can end.
  shown = Math.abs(left) <= 0.002 ? target : shown + left * (left > 0 ? EASE_UP : EASE_DOWN);
  meter.style.setProperty("--scribe-level", shown.toFixed(3));
  frame = shown === target ? 0 : requestAnimationFrame(ease);
}
