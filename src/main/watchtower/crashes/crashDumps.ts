import { readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";

const CRASH_DUMP_MAX_AGE_MS = 14 * 24 * 60 * 60 * 1000;

/** Whether the program left a crash dump since then. */
export function crashDumpSince(folder: string, sinceMs: number | null): boolean {
  return sinceMs !== null && crashDumps(folder).some((dump) => dump.writtenAtMs >= sinceMs);
}

/** Deletes old crash dumps; answers how many. */
export function pruneCrashDumps(folder: string, maxAgeMs = CRASH_DUMP_MAX_AGE_MS, nowMs = Date.now()): number {
  const old = crashDumps(folder).filter((dump) => nowMs - dump.writtenAtMs > maxAgeMs);
  return old.filter((dump) => attempt(() => rmSync(dump.path)) !== null).length;
}

function crashDumps(folder: string): { path: string; writtenAtMs: number }[] {
  return [join(folder, "reports"), folder].flatMap((place) => {
    const names = attempt(() => readdirSync(place)) ?? [];
    return names.flatMap((name) => {
      const path = join(place, name);
      const stats = /\.dmp$/i.test(name) ? attempt(() => statSync(path)) : null;
      return stats ? [{ path, writtenAtMs: stats.mtimeMs }] : [];
    });
  });
}

/** A folder or dump that can't be reached is left out. */
function attempt<T>(ask: () => T): T | null {
  try {
    return ask();
  } catch {
    return null;
  }
}
