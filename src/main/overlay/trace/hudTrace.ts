import { log } from "../../base/log.ts";
import { currentOverlayGeneration } from "../current.ts";

const HUD_PENDING_MAX = 8;

/** Adds text to the kept output of the run that drives the screen. */
export type RunJournal = (text: string) => void;

let journal: RunJournal | null = null;
let pending: { generation: number; lines: string[] } = { generation: 0, lines: [] };

/** Tells what the overlay did: in the main log, and in the journal of the run for which it did it. */
export function hudTrace(tag: "hud" | "monitor", message: string): void {
  log(tag, message);
  const line = `[${tag}] ${message}\n`;
  if (journal) journal(line);
  else keepForNextRun(line);
}

/** The journal of the run that drives the screen now, if one does. */
export function runJournalNow(): RunJournal | null {
  return journal;
}

export function openRunJournal(next: RunJournal): void {
  journal = next;
}

export function closeRunJournal(closing: RunJournal): void {
  if (journal === closing) journal = null;
}

/** A run begins: it gets the lines that its owner's overlay wrote before it. */
export function flushHudPendingToRun(): void {
  if (pending.generation === currentOverlayGeneration()) for (const line of pending.lines) journal?.(line);
  dropPendingHudLines();
}

export function dropPendingHudLines(): void {
  pending.lines = [];
}

function keepForNextRun(line: string): void {
  const generation = currentOverlayGeneration();
  if (pending.generation !== generation) pending = { generation, lines: [] };
  if (pending.lines.length < HUD_PENDING_MAX) pending.lines.push(line);
}
