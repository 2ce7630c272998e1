import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { log, messageOf } from "../../base/log.ts";
import { watchtowerRoot } from "./journalIndex.ts";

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

/** Deletes what an earlier start of the program left behind, and nothing of the runs going on now. */
export async function discardLeftoverStaging(
  isActive: (runId: string) => boolean,
  root = stagingRootDir(),
): Promise<void> {
  const names = await readdir(root).catch(() => []);
  const leftovers = names.filter((name) => !isActive(name));
  const discarded = await Promise.all(leftovers.map((name) => discardStaging(join(root, name))));
  const count = discarded.filter(Boolean).length;
  if (count > 0) log("watchtower", `startup sweep: ${count} orphan run(s) discarded`);
}
