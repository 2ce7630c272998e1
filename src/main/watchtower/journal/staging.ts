import { rm } from "node:fs/promises";
import { join } from "node:path";
import { log, messageOf } from "../../base/log.ts";
import { watchtowerRoot } from "./journalIndex.ts";

/** What the journal itself puts into a run's folder; all else there is the engine's evidence. */
export const JOURNAL_FILES = { record: "journal.json", stderr: "stderr.log" };

/** Where the runs that are going on keep their evidence, one folder a run. */
export function stagingRootDir(): string {
  return join(watchtowerRoot(), "staging");
}

/** Deletes what a run left: screens and names in the clear. */
export async function discardStaging(path: string): Promise<boolean> {
  try {
    // Windows refuses while a dying engine process still holds a file.
    await rm(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
    return true;
  } catch (error) {
    log("watchtower", `run evidence not deleted yet, the next start tries again: ${messageOf(error)}`);
    return false;
  }
}
