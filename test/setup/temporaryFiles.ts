import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Its input ends with the run, however that ends; programs that were cut off with it write on for a moment. */
const REMOVE_AFTER_RUN = 'cat; [ ! -e "$0" ] || { sleep 5; rm -rf "$0"; }';

/** All that the tests of a run, and the programs they start, leave lying goes with the run. */
export default function keepTogether(): () => void {
  const folder = mkdtempSync(join(tmpdir(), "tarnel-tests-"));
  for (const name of ["TMPDIR", "LOCALAPPDATA", "XDG_CACHE_HOME", "XDG_CONFIG_HOME"]) process.env[name] = folder;
  spawn("sh", ["-c", REMOVE_AFTER_RUN, folder], { detached: true, stdio: ["pipe", "ignore", "ignore"] }).unref();
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
