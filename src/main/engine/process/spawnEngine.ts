import { type ChildProcess, type StdioOptions, spawn } from "node:child_process";
import { dirname } from "node:path";
import { desktop } from "../../platform/desktop.ts";
import type { CuaRuntime } from "./runtime.ts";

/** Starts the engine's command line. */
export function spawnEngine(
  runtime: CuaRuntime,
  args: string[],
  env: NodeJS.ProcessEnv,
  stdio: StdioOptions = "pipe",
): ChildProcess {
  return spawnInterpreter(runtime, ["-m", "corvane_cua.cli", ...args], env, stdio);
}

/**
 * Starts it without a window, in its own folder: what lies in ours is not the engine's. It ends with the program, also
 * when that crashes: nobody could stop an engine that goes on alone.
 */
export function spawnInterpreter(
  runtime: CuaRuntime,
  args: string[],
  env: NodeJS.ProcessEnv,
  stdio: StdioOptions,
): ChildProcess {
  const child = spawn(runtime.python, args, {
    cwd: dirname(runtime.python),
    env,
    stdio,
    windowsHide: true,
  });
  if (child.pid !== undefined) desktop().endWithProgram(child.pid);
  // A pipe to an engine that has closed it, or has just ended, fails later and on its own.
  for (const pipe of child.stdio) pipe?.on("error", () => {});
  return child;
}
