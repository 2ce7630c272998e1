// The progress line's own words, and a step's made fit to stand in it.
import type { OverlayStep } from "../chrome/overlayState.ts";
import { shownText } from "../text.ts";

export const PROGRESS_COPY = {
  start: "Getting started",
  next: "Deciding the next step",
  ruleSuffix: " — your rule",
  thinking: "Thinking it through",
  done: "Done",
  held: "Held by a safety check",
  failed: "That step didn't work",
  skipped: "Skipped",
};

/** The engine's heartbeat between two steps; it says nothing to a person. */
const LIVENESS_LINE = /^looking at the screen and deciding the next step\b/i;

export function hasEnded(step: OverlayStep): boolean {
  return step.endedAtMs !== undefined;
}

export function hasOutput(step: OverlayStep): boolean {
  return plainLine(step.streamingThought) !== "" || plainLine(step.thoughts) !== "";
}

export function ownTitles(step: OverlayStep): boolean {
  return step.titles === "own";
}

export function isGenericTitle(title: string): boolean {
  return /^step\s+\d+$/i.test(title);
}

export function finishedThoughts(step: OverlayStep): string[] {
  return (step.thoughts ?? "").split("\n").map(spokenLine).filter(Boolean);
}

export function spokenLine(text: string | undefined): string {
  const line = cleanLine(text);
  return LIVENESS_LINE.test(line) ? "" : line;
}

export function cleanLine(text: string | undefined): string {
  return noEllipsis(plainLine(text));
}

export function plainLine(text: string | undefined): string {
  return shownText(text, Number.POSITIVE_INFINITY);
}

export function head(text: string, max: number): string {
  if (text.length <= max) return text;
  const start = text.slice(0, max);
  const space = start.lastIndexOf(" ");
  return noEllipsis((space > 0.6 * max ? start.slice(0, space) : start).replace(/[\s,;:–—-]+$/, ""));
}

export function tail(text: string, max: number): string {
  if (text.length <= max) return text;
  const end = text.slice(-max);
  const space = end.slice(0, 30).indexOf(" ");
  return noEllipsis(end.slice(space + 1));
}

/** Trailing dots read as hesitation on a line that is replaced a moment later; inside a text they become punctuation. */
function noEllipsis(text: string): string {
  return text
    .replace(/\.{2,}/g, "…")
    .replace(/^\s*…[\s…]*/, "")
    .replace(/\s*…[\s…]*/g, (dots, at: number, whole: string) => {
      const next = whole.slice(at + dots.length);
      if (!next) return "";
      if (/[,.;:!?]$/.test(whole.slice(0, at))) return " ";
      return /^\p{Lu}/u.test(next) ? ". " : ", ";
    })
    .trim();
}
