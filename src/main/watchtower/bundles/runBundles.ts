// From a run's staging folder, which holds screens and names in the clear, to its one sealed bundle.
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { discardFiles } from "../../base/files/folders.ts";
import { log, messageOf } from "../../base/log.ts";
import { isRunActive } from "../journal/runJournal.ts";
import { discardStaging, JOURNAL_FILES, stagingRootDir } from "../journal/staging.ts";
import { bundleFileName, bundlesRootDir, findBundleForRun, LOCAL_CLINIC_LABEL } from "./bundleFiles.ts";
import type { SealOptions } from "./format.ts";
import { sealDirectory } from "./sealDirectory.ts";

export interface RunSealOptions extends SealOptions {
  /** A folder with nothing but the journal's own files is deleted unsealed. */
  onlyIfEvidence?: boolean;
  clinicLabel?: string;
  stagingDir?: string;
  bundlesDir?: string;
}

const SAFE_RUN_ID_RE = /^[A-Za-z0-9_-]{1,128}$/;

const sealsInProgress = new Map<string, Promise<string | null>>();

/** The steps of `bundleOfRun`. A caller may bring its own. */
export const bundleLookup = {
  isRunActive,
  findBundleForRun,
  sealRunStaging,
  bundlePath: (fileName: string) => join(bundlesRootDir(), fileName),
};

/** The path of a run's bundle: the one being sealed, else the stored one, else one sealed now of a run that is over. */
export async function bundleOfRun(runId: string, steps = bundleLookup): Promise<string | null> {
  if (!sealsInProgress.has(runId)) {
    const stored = isSafeRunId(runId) ? steps.findBundleForRun(runId) : null;
    if (stored || steps.isRunActive(runId)) return stored;
  }
  const name = await steps.sealRunStaging(runId);
  return name && steps.bundlePath(name);
}

/**
 * Seals the run's folder and deletes it, also when it can't be sealed. Answers the bundle's file name, or null when there
 * is none; never fails. Whoever asks during the seal gets the same answer.
 */
export function sealRunStaging(runId: string, options: RunSealOptions = {}): Promise<string | null> {
  const seal =
    sealsInProgress.get(runId) ?? sealAndDiscard(runId, options).finally(() => sealsInProgress.delete(runId));
  sealsInProgress.set(runId, seal);
  return seal;
}

export function runsBeingSealed(): string[] {
  return [...sealsInProgress.keys()];
}

/** Whether the id can only name a folder right inside the staging root. */
export function isSafeRunId(value: unknown): value is string {
  return typeof value === "string" && SAFE_RUN_ID_RE.test(value);
}

async function sealAndDiscard(runId: string, options: RunSealOptions): Promise<string | null> {
  if (!isSafeRunId(runId)) {
    log("watchtower", "sealRunStaging refused: unsafe run id");
    return null;
  }
  const folder = join(options.stagingDir ?? stagingRootDir(), runId);
  const found = await lstat(folder).catch(() => null);
  if (!found?.isDirectory()) return null;
  try {
    return await sealFolder(runId, folder, options);
  } catch (error) {
    log("watchtower", `run ${runId} staging discarded (seal unavailable: ${messageOf(error)})`);
    return null;
  } finally {
    await discardStaging(folder);
  }
}

async function sealFolder(runId: string, folder: string, options: RunSealOptions): Promise<string | null> {
  const { onlyIfEvidence, clinicLabel = LOCAL_CLINIC_LABEL, bundlesDir = bundlesRootDir() } = options;
  if (onlyIfEvidence && !(await holdsEvidence(folder))) return null;
  const name = bundleFileName(clinicLabel, runId);
  const { files } = await sealDirectory(folder, join(bundlesDir, name), options);
  if (files > 0) return name;
  discardFiles(join(bundlesDir, name));
  return null;
}

async function holdsEvidence(folder: string): Promise<boolean> {
  const journalFiles: string[] = Object.values(JOURNAL_FILES);
  return (await readdir(folder)).some((name) => !journalFiles.includes(name));
}
