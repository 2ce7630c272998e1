// Which lines of the journal index and of the main log fall into the last hours.

import { clamp } from "../../../shared/clamp.ts";
import { numberIn } from "../../../shared/json.ts";

const COLLECT_JOURNAL_DEFAULT_HOURS = 72;
const COLLECT_JOURNAL_MIN_HOURS = 1;
const COLLECT_JOURNAL_MAX_HOURS = 720;
const COLLECT_MAIN_LOG_DEFAULT_HOURS = 24;
const COLLECT_MAIN_LOG_MAX_HOURS = 168;

/** `Date.parse` alone finds a time in almost any words that end in a number. */
const LOG_TIME = /^\d{4}-\d\d-\d\dT.{13}/;

/** A long text, in pieces of whole lines. */
type Text = AsyncIterable<string>;

interface KeptLines {
  pieces: Buffer[];
  rows: number;
}

export function clampJournalHours(asked: unknown): number {
  return clampHours(asked, COLLECT_JOURNAL_DEFAULT_HOURS, COLLECT_JOURNAL_MAX_HOURS);
}

export function clampMainLogHours(asked: unknown): number {
  return clampHours(asked, COLLECT_MAIN_LOG_DEFAULT_HOURS, COLLECT_MAIN_LOG_MAX_HOURS);
}

export function filterJournalWindow(text: Text, cutOffMs: number): Promise<KeptLines> {
  return keepLines(text, (line) => timeOfRow(line) >= cutOffMs && line.trim());
}

/** A line without a time goes with the one before it. */
export function filterMainLogWindow(text: Text, cutOffMs: number): Promise<KeptLines> {
  let isRecent = false;
  return keepLines(text, (line) => {
    const time = Date.parse(LOG_TIME.exec(line)?.[0] ?? "");
    if (!Number.isNaN(time)) isRecent = time >= cutOffMs;
    return isRecent && line;
  });
}

function clampHours(asked: unknown, otherwise: number, most: number): number {
  const hours = numberIn(asked) ?? 0;
  return hours > 0 ? clamp(hours, COLLECT_JOURNAL_MIN_HOURS, most) : otherwise;
}

async function keepLines(text: Text, keep: (line: string) => string | false): Promise<KeptLines> {
  const kept: KeptLines = { pieces: [], rows: 0 };
  for await (const piece of text) {
    const lines = piece.split(/\r?\n/).flatMap((line) => (line && keep(line)) || []);
    if (lines.length > 0) kept.pieces.push(Buffer.from(`${lines.join("\n")}\n`));
    kept.rows += lines.length;
  }
  return kept;
}

function timeOfRow(line: string): number {
  try {
    const { ts } = JSON.parse(line.trim());
    return typeof ts === "string" ? Date.parse(ts) : Number.NaN;
  } catch {
    return Number.NaN;
  }
}
