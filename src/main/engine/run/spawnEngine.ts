import { type ChildProcess, type StdioOptions, spawn } from "node:child_process";
import { dirname } from "node:path";
import { desktop } from "../../platform/desktop.ts";
import type { CuaRuntime } from "../runtime.ts";

/**
 * Starts the engine's command line without a window, in its own folder: what lies in ours is not the engine's. It ends
 * with the program, also when that crashes: nobody could stop an engine that goes on alone.
 */
export function spawnEngine(
  runtime: CuaRuntime,
  args: string[],
  env: NodeJS.ProcessEnv,
  stdio: StdioOptions = "pipe",
): ChildProcess {
  const child = spawn(runtime.python, ["-m", "corvane_cua.cli", ...args], {
    cwd: dirname(runtime.python),
    env,
    stdio,
    windowsHide: true,
  });
  if (child.pid !== undefined) desktop().endWithProgram(child.pid);
  // Writing to an engine that has closed its input, or has just ended, fails later and on its own.
  child.stdin?.on("error", () => {});
  return child;
}
