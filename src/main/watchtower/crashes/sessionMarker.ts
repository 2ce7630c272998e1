import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { parseJsonObject } from "../../../shared/json.ts";
import { writeWhole } from "../../base/files/wholeFile.ts";

/** What a run of the program that did not end cleanly left of itself. */
export interface PreviousSession {
  version: string | null;
  startedAtMs: number | null;
  /** How long it lived, to the minute. */
  uptimeMs: number | null;
}

export interface SessionMarker {
  /** Null when the last run ended cleanly, or there was none. */
  previous: PreviousSession | null;
  /** Notes that the program is still alive. */
  touch(nowMs?: number): void;
  /** The program ends as it should. No later touch brings the marker back. */
  markClean(): void;
}

/** A file that is there only while the program runs: one found at the start tells of a crash, a kill or a power cut. */
export function beginSessionMarker(folder: string, version: string, startMs = Date.now()): SessionMarker {
  const path = join(folder, "session.json");
  const startedAt = new Date(startMs).toISOString();
  const previous = readPreviousSession(path);
  let clean = false;

  function touch(nowMs = Date.now()): void {
    if (clean) return;
    const aliveAt = new Date(nowMs).toISOString();
    try {
      writeWhole(path, JSON.stringify({ v: 1, pid: process.pid, version, startedAt, aliveAt }));
    } catch {
      // Without a marker the next start takes this run for a clean one.
    }
  }

  touch(startMs);
  return {
    previous,
    touch,
    markClean() {
      clean = true;
      try {
        rmSync(path, { force: true });
      } catch {
        // The next start reports an unclean end, and nothing worse.
      }
    },
  };
}

function readPreviousSession(path: string): PreviousSession | null {
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch {
    return null;
  }
  // A marker that a power cut damaged still tells of an unclean end.
  const { version, startedAt, aliveAt } = parseJsonObject(text) ?? {};
  const startedAtMs = timeOf(startedAt);
  const aliveAtMs = timeOf(aliveAt);
  const lived = startedAtMs !== null && aliveAtMs !== null && aliveAtMs >= startedAtMs;
  return {
    version: typeof version === "string" ? version.slice(0, 32) : null,
    startedAtMs,
    uptimeMs: lived ? aliveAtMs - startedAtMs : null,
  };
}

function timeOf(value: unknown): number | null {
  const ms = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(ms) ? null : ms;
}
