/** A rule's text goes into the engine's prompt and to the web app's server: it may hold no orders and no patient. */

import { MAX_PREF_TEXT_CHARS } from "./rule.ts";

type ScreenedText =
  | { ok: true; text: string }
  | { ok: false; reason: "empty" | "too_long" | "frame_token" | "hidden_chars" | "looks_like_phi" };

/** The words by which the engine parts its prompt. */
const PREF_FRAME_TOKENS = [
  "GOAL:",
  "CLINIC PREFERENCES",
  "END CLINIC PREFERENCES",
  "DOC-DERIVED PLAYBOOK",
  "═",
  "{{CORVANE_",
];

const PHI_HEURISTICS = [
  { label: "ssn", pattern: /\b\d{3}-\d{2}-\d{4}\b/ },
  { label: "phone", pattern: /\(\d{3}\)\s?\d{3}[- ]\d{4}/ },
  { label: "phone", pattern: /\b\d{3}[-.]\d{3}[-.]\d{4}\b/ },
  { label: "email", pattern: /[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}/ },
  { label: "digit_run", pattern: /\d{7,}/ },
];

const PREF_PHI_HEURISTICS = [
  { label: "date", pattern: /\b\d{4}[-/.]\d{1,2}[-/.]\d{1,2}\b/ },
  { label: "date", pattern: /\b\d{1,2}[-/.]\d{1,2}[-/.](?:\d{4}|\d{2})\b/ },
];

export function screenPrefText(raw: unknown): ScreenedText {
  if (typeof raw !== "string" || !raw.trim()) return { ok: false, reason: "empty" };
  const text = raw.trim();
  if (text.length > MAX_PREF_TEXT_CHARS) return { ok: false, reason: "too_long" };
  if (/\p{Cc}/u.test(text)) return { ok: false, reason: "frame_token" };
  if (/\p{Cf}/u.test(raw)) return { ok: false, reason: "hidden_chars" };
  const collapsed = collapsePrefWhitespace(text);
  const upper = collapsed.toUpperCase();
  if (PREF_FRAME_TOKENS.some((token) => upper.includes(token))) return { ok: false, reason: "frame_token" };
  // What is stored is judged, since a second blank would hide a phone number.
  if ([...PHI_HEURISTICS, ...PREF_PHI_HEURISTICS].some(({ pattern }) => pattern.test(collapsed))) {
    return { ok: false, reason: "looks_like_phi" };
  }
  return { ok: true, text: collapsed };
}

/** White space is what the engine takes for it, so that both sides see the same words. */
export function collapsePrefWhitespace(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the engine counts these four separators as white space
  return text.replace(/[\t-\r\x1c-\x1f\x85\p{Z}]+/gu, " ").replace(/^ | $/g, "");
}
