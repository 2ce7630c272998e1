// Where sealed bundles lie, and what they are called.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { watchtowerRoot } from "../journal/journalIndex.ts";

export const CVWT_EXTENSION = ".cvwt";

/** Stands for the clinic in the names of bundles that the workstation seals by itself. */
export const LOCAL_CLINIC_LABEL = "local";

export function bundlesRootDir(): string {
  return join(watchtowerRoot(), "bundles");
}

export function bundleFileName(clinicLabel: string, runId: string, unixMs = Date.now()): string {
  return `${safeNamePart(clinicLabel)}__${safeNamePart(runId)}__${unixMs}${CVWT_EXTENSION}`;
}

/** The path of the run's latest stored bundle. */
export function findBundleForRun(runId: string, folder = bundlesRootDir()): string | null {
  const latest = namesIn(folder)
    .filter((name) => name.endsWith(CVWT_EXTENSION) && isNamedAfterRun(name, runId))
    .sort()
    .at(-1);
  return latest ? join(folder, latest) : null;
}

export function isNamedAfterRun(fileName: string, runId: string): boolean {
  return fileName.split("__")[1] === safeNamePart(runId);
}

/** A folder that isn't there, or can't be read, holds nothing. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Leaves "__" to stand between the parts of a name, and nowhere else. */
function safeNamePart(text: string): string {
  const safe = text
    .replace(/[^A-Za-z0-9._-]/g, "-")
    .replace(/_{2,}/g, "_")
    .replace(/^[._-]+|[._-]+$/g, "");
  return safe || "x";
}
