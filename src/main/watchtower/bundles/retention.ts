// How many sealed bundles a workstation keeps, and for how long.
import { lstat, rm } from "node:fs/promises";
import { join } from "node:path";
import { bundlesRootDir, CVWT_EXTENSION, namesIn } from "./bundleFiles.ts";

export const DAY_MS = 86_400_000;
export const DEFAULT_RETENTION = { maxAgeDays: 30, maxRuns: 40, maxBytes: 1.5 * 1024 ** 3 };

interface StoredBundle {
  name: string;
  mtimeMs: number;
  size: number;
}

/** Deletes what is too old or too much; answers how many bundles went. */
export async function pruneBundleRetention({
  folder = bundlesRootDir(),
  limits = DEFAULT_RETENTION,
  now = Date.now(),
} = {}): Promise<number> {
  const names = computeRetentionDeletions(await storedBundles(folder), limits, now);
  const deletions = await Promise.allSettled(names.map((name) => rm(join(folder, name))));
  return deletions.filter(({ status }) => status === "fulfilled").length;
}

/** The names to delete, oldest first. */
export function computeRetentionDeletions(
  files: readonly StoredBundle[],
  { maxAgeDays, maxRuns, maxBytes } = DEFAULT_RETENTION,
  now = Date.now(),
): string[] {
  const oldestKept = now - maxAgeDays * DAY_MS;
  let bytes = files.reduce((sum, { size }) => sum + size, 0);
  const names: string[] = [];
  for (const { name, mtimeMs, size } of files.toSorted((a, b) => a.mtimeMs - b.mtimeMs)) {
    if (mtimeMs >= oldestKept && files.length - names.length <= maxRuns && bytes <= maxBytes) break;
    names.push(name);
    bytes -= size;
  }
  return names;
}

async function storedBundles(folder: string): Promise<StoredBundle[]> {
  const bundles: StoredBundle[] = [];
  for (const name of namesIn(folder).filter((name) => name.endsWith(CVWT_EXTENSION))) {
    const file = await lstat(join(folder, name)).catch(() => null);
    if (file?.isFile()) bundles.push({ name, mtimeMs: file.mtimeMs, size: file.size });
  }
  return bundles;
}
