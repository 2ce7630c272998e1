import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** Leaves a file for the maker in the run's folder, when the run is recorded. */
export function keepEvidence(name: string, content: string | Uint8Array): void {
  const folder = process.env.CORVANE_WT_STAGE_DIR;
  if (!folder) return;
  mkdirSync(dirname(join(folder, name)), { recursive: true });
  writeFileSync(join(folder, name), content);
}
