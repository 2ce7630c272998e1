/** Windows starts only a real executable as "python.exe". This makes one out of Node itself, which takes some seconds. */
import { execFileSync } from "node:child_process";
import { copyFileSync, existsSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";

/** The mark in Node's executable that says whether it carries a script. */
const FUSE = "NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2";

/** The script's path lies beside the executable, so that one which was made stays good when the project moves. */
const STARTER = `const script = require("node:fs").readFileSync(process.execPath + ".script", "utf8");
require("node:module").runMain(script);`;

/** Makes an executable that runs the script and passes all its arguments on, also those that Node would take for its own. */
export function makeWindowsExecutable(path: string, script: string): void {
  writeFileSync(`${path}.script`, script);
  if (existsSync(path)) return;
  const cwd = mkdtempSync(`${path}-`);
  const node = (...args: string[]) => execFileSync(process.execPath, args, { cwd, timeout: 150_000, stdio: "pipe" });
  try {
    const config = { main: "starter.cjs", output: "starter.blob", disableExperimentalSEAWarning: true };
    writeFileSync(join(cwd, config.main), STARTER);
    writeFileSync(join(cwd, "config.json"), JSON.stringify(config));
    node("--experimental-sea-config", "config.json");
    copyFileSync(process.execPath, join(cwd, "draft.exe"));
    const postject = createRequire(import.meta.url).resolve("postject/dist/cli.js");
    node(postject, "draft.exe", "NODE_SEA_BLOB", config.output, "--sentinel-fuse", FUSE);
    renameSync(join(cwd, "draft.exe"), path);
  } finally {
    rmSync(cwd, { recursive: true, force: true });
  }
}
