import { closeSync, mkdirSync, openSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { runIdMint } from "../runIds.ts";
import { appendJournalIndexRow, type JournalIndexOptions } from "./journalIndex.ts";
import { sanitizeArgv } from "./sanitizeArgv.ts";
import { JOURNAL_FILES, stagingRootDir } from "./staging.ts";

/** What an engine run is about. */
interface RunMeta {
  adapter?: string;
  task?: string;
  pmsId?: string;
  lane?: string;
  argv: readonly string[];
}

/** How an engine run ended. */
interface RunOutcome {
  exitCode: number | null;
  signal: string | null;
  timedOut?: boolean;
  /** Why the engine could not be started. */
  spawnError?: string;
  /** The engine's own log file, as it announced it. */
  agenticLogPath?: string;
  /** The incident's error code; absent for a run that a person cancelled. */
  errorCode?: string;
}

export interface RunJournalHandle {
  readonly runId: string;
  /** The folder for the run's evidence; null when the run is not recorded. */
  readonly stageDir: string | null;
  readonly finished: boolean;
  appendStderr(text: string): void;
  /** Closes the journal, and leaves the folder to be sealed. A second call does nothing. */
  finish(outcome: RunOutcome): void;
}

interface RunJournalOptions extends JournalIndexOptions {
  nowMs?: number;
  /** The clinic does not allow recordings: the run leaves its row in the index and nothing else. */
  noStaging?: boolean;
  stagingRoot?: string;
}

export const STDERR_JOURNAL_CAP_BYTES = 5 * 1024 * 1024;

const mintJournalId = runIdMint();
const activeRuns = new Set<string>();

/** Opens the journal of an engine run, before the engine starts. */
export function beginRunJournal(meta: RunMeta, options: RunJournalOptions = {}): RunJournalHandle {
  const { nowMs = Date.now(), noStaging, stagingRoot = stagingRootDir() } = options;
  const runId = mintJournalId(nowMs);
  const stageDir = noStaging ? null : makeStaging(join(stagingRoot, runId));
  const stderr = stageDir ? captureStderr(join(stageDir, JOURNAL_FILES.stderr)) : null;
  if (stageDir) activeRuns.add(runId);
  let finished = false;

  return {
    runId,
    stageDir,
    get finished() {
      return finished;
    },
    appendStderr(text) {
      if (!finished) stderr?.append(text);
    },
    finish(outcome) {
      if (finished) return;
      finished = true;
      activeRuns.delete(runId);
      const endMs = Date.now();
      const endedAt = new Date(endMs).toISOString();
      const about = {
        adapter: meta.adapter ?? null,
        task: meta.task ?? null,
        pmsId: meta.pmsId ?? null,
        lane: meta.lane ?? null,
      };
      const { exitCode, signal, timedOut = false, errorCode = null } = outcome;
      const durationMs = endMs - nowMs;

      if (stageDir && stderr) {
        writeRecord(join(stageDir, JOURNAL_FILES.record), {
          runId,
          ...about,
          argv: sanitizeArgv(meta.argv),
          startedAt: new Date(nowMs).toISOString(),
          endedAt,
          durationMs,
          exitCode,
          signal,
          timedOut,
          spawnError: outcome.spawnError ?? null,
          agenticLogPath: outcome.agenticLogPath ?? null,
          errorCode,
          ...stderr.close(),
          tarnelPid: process.pid,
        });
      }
      appendJournalIndexRow(
        {
          kind: "run",
          runId,
          ts: endedAt,
          ...about,
          exitCode,
          signal,
          timedOut,
          durationMs,
          errorCode,
          staged: stageDir !== null,
        },
        options,
      );
    },
  };
}

/** Whether the run's folder is still being written. */
export function isRunActive(runId: string): boolean {
  return activeRuns.has(runId);
}

/** The folder, or null when it cannot be made: the run goes on unrecorded. */
function makeStaging(folder: string): string | null {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return folder;
  } catch {
    return null;
  }
}

/** Keeps the first 5 MiB, so that an engine that floods its standard error cannot fill the disk. */
function captureStderr(path: string) {
  let file: number | null = null;
  let stderrBytes = 0;
  let stderrTruncated = false;
  return {
    append(text: string): void {
      if (stderrTruncated || text === "") return;
      const bytes = Buffer.from(text, "utf8");
      const kept = bytes.subarray(0, STDERR_JOURNAL_CAP_BYTES - stderrBytes);
      try {
        file ??= openSync(path, "a", 0o600);
        writeFileSync(file, kept);
        stderrBytes += kept.length;
        if (kept.length < bytes.length) {
          stderrTruncated = true;
          writeFileSync(file, "\n[watchtower] stderr truncated at cap\n");
        }
      } catch {
        // A full disk must not end the run.
      }
    },
    close() {
      try {
        if (file !== null) closeSync(file);
      } catch {
        // A full disk can still tell of it now.
      }
      return { stderrBytes, stderrTruncated };
    },
  };
}

function writeRecord(path: string, record: object): void {
  try {
    writeFileSync(path, JSON.stringify(record, null, 2), { mode: 0o600 });
  } catch {
    // The run's row in the index still tells how it ended.
  }
}
