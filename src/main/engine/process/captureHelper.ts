import type { ChildProcess } from "node:child_process";
import { CUAUnavailableError } from "../errors.ts";
import { isRepairCommitting } from "../gates/repairCommit.ts";
import { registerRuntimeChild } from "./children.ts";
import { engineChildEnvironment } from "./environment.ts";
import { resolveCUARuntime } from "./runtime.ts";
import { spawnEngine } from "./spawnEngine.ts";

/** Starts the engine's screen camera: requests on its standard input, pictures on its output. */
export function spawnCaptureHelperChild(): ChildProcess {
  if (isRepairCommitting()) throw new CUAUnavailableError("install repair in progress");
  const runtime = resolveCUARuntime();
  const child = spawnEngine(runtime, ["capture-helper"], engineChildEnvironment(runtime), ["pipe", "pipe", "ignore"]);
  registerRuntimeChild(child);
  return child;
}
