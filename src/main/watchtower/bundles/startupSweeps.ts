// Clears up after an earlier start of the program that ended in the middle of a run or of a seal.
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { discardFiles } from "../../base/files/folders.ts";
import { log, messageOf } from "../../base/log.ts";
import { every } from "../../base/time/timing.ts";
import { isRunActive } from "../journal/runJournal.ts";
import { discardStaging, stagingRootDir } from "../journal/staging.ts";
import { bundlesRootDir, findBundleForRun, isNamedAfterRun, namesIn } from "./bundleFiles.ts";
import { DAY_MS, pruneBundleRetention } from "./retention.ts";
import { type RunSealOptions, runsBeingSealed, sealRunStaging } from "./runBundles.ts";
import { DRAFT_RE } from "./sealDirectory.ts";

/** Never fails. A workstation that is never restarted prunes its bundles once a day. */
export async function runWatchtowerStartupSweeps(): Promise<void> {
  every(DAY_MS, () => void pruneBundleRetention());
  try {
    discardLeftoverDrafts();
    const { sealed, discarded } = await sweepOrphanedStaging();
    const pruned = await pruneBundleRetention();
    if (sealed + discarded + pruned === 0) return;
    log(
      "watchtower",
      `startup sweep: ${sealed} orphan run(s) sealed, ${discarded} discarded, ${pruned} bundle(s) pruned`,
    );
  } catch (error) {
    log("watchtower", `startup sweep failed: ${messageOf(error)}`);
  }
}

interface SweepOptions extends Omit<RunSealOptions, "onlyIfEvidence"> {
  isActive?: (runId: string) => boolean;
}

/** Seals the folders of runs that are over, one at a time. */
export async function sweepOrphanedStaging(options: SweepOptions = {}): Promise<{ sealed: number; discarded: number }> {
  const { stagingDir = stagingRootDir(), isActive = isRunActive } = options;
  const counts = { sealed: 0, discarded: 0 };
  const entries: Dirent[] = await readdir(stagingDir, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    if (entry.isDirectory() && isActive(entry.name)) continue;
    // What remains of a folder that was sealed already would only make a newer, poorer bundle.
    const isOrphan = entry.isDirectory() && findBundleForRun(entry.name, options.bundlesDir) === null;
    if (!isOrphan) await discardStaging(join(stagingDir, entry.name));
    const bundle = isOrphan && (await sealRunStaging(entry.name, options));
    counts[bundle ? "sealed" : "discarded"] += 1;
  }
  return counts;
}

function discardLeftoverDrafts(): void {
  const folder = bundlesRootDir();
  const isBeingWritten = (name: string) => runsBeingSealed().some((runId) => isNamedAfterRun(name, runId));
  const drafts = namesIn(folder).filter((name) => DRAFT_RE.test(name) && !isBeingWritten(name));
  discardFiles(...drafts.map((name) => join(folder, name)));
}
