import type { ChildProcess } from "node:child_process";
import { CUAUnavailableError } from "../errors.ts";
import { isRepairCommitting } from "../gates/repairCommit.ts";
import { registerRuntimeChild } from "./children.ts";
import { endOf } from "./ending.ts";
import { engineChildEnvironment } from "./environment.ts";
import { resolveCUARuntime } from "./runtime.ts";
import { spawnEngine } from "./spawnEngine.ts";

let ended: Promise<unknown> = Promise.resolve();

/** Starts the engine's screen camera: requests on its standard input, pictures on its output. */
export function spawnCaptureHelperChild(): ChildProcess {
  if (isRepairCommitting()) throw new CUAUnavailableError("install repair in progress");
  const runtime = resolveCUARuntime();
  const child = spawnEngine(runtime, ["capture-helper"], engineChildEnvironment(runtime), ["pipe", "pipe", "ignore"]);
  registerRuntimeChild(child);
  ended = endOf(child);
  return child;
}

/** Resolves when the last one that was started has ended. */
export function captureHelperEnded(): Promise<unknown> {
  return ended;
}
