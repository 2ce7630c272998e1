import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** All that the tests of a run, and the programs they start, leave lying goes with the run: also what was cut off. */
export default function keepTogether(): () => void {
  const folder = mkdtempSync(join(tmpdir(), "tarnel-tests-"));
  for (const name of ["TMPDIR", "XDG_CACHE_HOME", "XDG_CONFIG_HOME"]) process.env[name] = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
