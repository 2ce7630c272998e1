import { shownText } from "../../../shared/text.ts";

const THOUGHTS_MAX = 2000;

/** What a person reads for a line of the engine; null for everything that isn't meant for people. */
export function translateLine(line: string): string | null {
  const text = line.trim();
  return text.startsWith("[thought] ") ? shownText(text.slice("[thought] ".length)) || null : null;
}

/** The thoughts so far with the line's sentence on a new line; the oldest lines go first. */
export function accumulateThoughts(previous: string, line: string): string {
  const sentence = translateLine(line);
  if (!sentence) return previous;
  const text = previous ? `${previous}\n${sentence}` : sentence;
  if (text.length <= THOUGHTS_MAX) return text;
  const newest = text.slice(-THOUGHTS_MAX);
  return newest.slice(newest.indexOf("\n") + 1);
}

/** The engine's account of a failure in words for the clinic. `mayHaveWritten` is false for runs that only read. */
export function publicFailureDetail(detail: string, mayHaveWritten = true): string | null {
  const text = detail.trim();
  if (!text) return null;
  const [, done, total] = /\breplay: (\d+)\/(\d+) patients\b/.exec(text) ?? [];
  if (done && total) return `${done} of ${total} patients were imported before the agent stopped.`;
  if (!INTERNAL_MARKERS.some((marker) => marker.test(text))) return text;
  const stopped = "The agent hit a problem it couldn't recover from and stopped safely.";
  return mayHaveWritten ? stopped : `${stopped} Nothing was changed in your practice software.`;
}

export const RAN_TOO_LONG = "The automation ran too long and was stopped.";

/**
 * Ends every account of a run that was allowed to write and broke off: whoever took it for a plain failure would make
 * the change again. `whereToLook` is null for a run that leaves no doubt.
 */
export function withDoubt(said: string, whereToLook: string | null): string {
  if (!whereToLook) return said;
  // The engine's own last words have no full stop.
  const sentences = said.trim().replace(/[^.!?…]$/, "$&.");
  return `${sentences} The change may have been made: check ${whereToLook} before you try again.`.trim();
}

const INTERNAL_MARKERS = [
  /^\[[\w.:-]+\]/, // a leading tag
  /Traceback \(most recent call last\)|^\s*File ".+", line \d+/m,
  /[{[]\s*"|\{\s*'|^\s*\{.*:.*\}\s*$/, // JSON
  /\b\w+=\d+\b/, // counters
  /\bengine output: /,
];
