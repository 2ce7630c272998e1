import { oneLine } from "../../shared/text.ts";
import { clockText } from "../shared/clockText.ts";

/** The time left as "1:58". */
export function countdownText(untilMs: number, nowMs: number): string {
  const left = Math.max(0, Math.ceil((untilMs - nowMs) / 1000));
  return clockText(Number.isFinite(left) ? left : 0);
}

/** One ellipsis for a run of dots, and none at the ends. Blanks at the very ends stay. */
export function tidyEllipsis(text: string): string {
  return text
    .replace(/\.{2,}/g, "…")
    .replace(/^(\s*)…[…\s]*/, "$1")
    .replace(/\s*…(?:\s*…)*(\s*)$/, "$1");
}

/** On one line and at most so long. What was cut is not marked: the words are shown beside others that move on. */
export function clipText(text: string, max: number): string {
  const line = tidyEllipsis(oneLine(text)).trim();
  return tidyEllipsis(line.slice(0, max)).trim();
}

/** How long a pause by the person's own input still lasts, in whole seconds. */
export function pauseSecondsLeft(pause: { pausedAtMs: number; resumeAfterMs?: number }, nowMs: number): number {
  return Math.ceil(Math.max(0, (pause.resumeAfterMs ?? 3000) - (nowMs - pause.pausedAtMs)) / 1000);
}
