import { closeSync, mkdirSync, openSync, renameSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { userDataPath } from "../../base/files/folders.ts";
import { endOfTornLine, readInPieces } from "../../base/files/lineFile.ts";

/** One line of what happened on this workstation. Its writer owns the fields that go with its kind. */
export interface JournalIndexRow {
  kind: string;
  /** When it happened, in UTC: ISO 8601 with milliseconds. */
  ts: string;
  [field: string]: unknown;
}

export interface JournalIndexOptions {
  indexPath?: string;
  maxBytes?: number;
}

export const JOURNAL_INDEX_MAX_BYTES = 10 * 1024 * 1024;

/** The watchtower's own folder. */
export function watchtowerRoot(): string {
  return userDataPath("watchtower");
}

export function journalIndexPath(): string {
  return join(watchtowerRoot(), "journal-index.jsonl");
}

/** Adds a row that is on disk when the call returns. A row that cannot be written is lost, and nobody is disturbed. */
export function appendJournalIndexRow(row: JournalIndexRow, options: JournalIndexOptions = {}): void {
  const { indexPath = journalIndexPath(), maxBytes = JOURNAL_INDEX_MAX_BYTES } = options;
  try {
    mkdirSync(dirname(indexPath), { recursive: true });
    makeRoom(indexPath, maxBytes);
    const file = openSync(indexPath, "a+");
    try {
      writeFileSync(file, `${endOfTornLine(file)}${JSON.stringify(row)}\n`);
    } finally {
      closeSync(file);
    }
  } catch {
    // The journal tells of trouble; it must not add to it.
  }
}

/** Both generations, the older one first. */
export function readJournalIndexText(): AsyncIterable<string> {
  return readInPieces(previousGeneration(journalIndexPath()), journalIndexPath());
}

function previousGeneration(indexPath: string): string {
  return indexPath.replace(/\.jsonl$/, ".1.jsonl");
}

/** A full index becomes the previous generation, in place of the older one. */
function makeRoom(indexPath: string, maxBytes: number): void {
  try {
    const size = statSync(indexPath, { throwIfNoEntry: false })?.size ?? 0;
    if (size >= maxBytes) renameSync(indexPath, previousGeneration(indexPath));
  } catch {
    // Held open by another program: it grows by this row, and the next one tries again.
  }
}
