import { appendJournalIndexRow } from "../../watchtower/journal/journalIndex.ts";

const KEPT_LINES_MAX = 64;

let lastRun: string | null = null;
let linesForNextRun: string[] = [];

/** The last run that drove the screen; "pre-spawn" once the screen is handed over for a run that hasn't started yet. */
export function lastScreenRun(): string | null {
  return lastRun;
}

export function noteScreenRun(runId: string): void {
  lastRun = runId;
}

/** A decision taken after a run, such as a person's answer on its closing pane: "[tag] what was decided". */
export function recordPostRunLine(line: string): void {
  process.stderr.write(`${line}\n`);
  const [, tag = null, event = line] = /^\[([^\]]+)\] (.*)$/s.exec(line) ?? [];
  appendJournalIndexRow({ kind: "decision", ts: new Date().toISOString(), runId: lastRun, tag, event });
  linesForNextRun = [...linesForNextRun, line].slice(-KEPT_LINES_MAX);
}

/** What was decided since the last run's journal closed; the next journal begins with it. */
export function takePostRunLines(): string[] {
  const lines = linesForNextRun;
  linesForNextRun = [];
  return lines;
}
