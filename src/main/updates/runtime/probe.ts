// Asks the runtime that was shipped with the program whether it can start and find the engine.
import { open } from "node:fs/promises";
import { Tail } from "../../engine/output/Tail.ts";
import { registerRuntimeChild } from "../../engine/process/children.ts";
import { untilEnd } from "../../engine/process/ending.ts";
import { applyEngineRuntimePaths, type CuaRuntime, resolveCUARuntime } from "../../engine/process/runtime.ts";
import { spawnInterpreter } from "../../engine/process/spawnEngine.ts";
import { classifyProbeOutcome, type ProbeOutcome, type ProbeVerdict, peHeaderLooksValid } from "./probeVerdict.ts";

const SELF_CHECK_TIMEOUT_MS = 30_000;
const PROBE_STDERR_CAP = 16_384;
const PROBE_ARGS = ["-c", "import encodings, pathlib, corvane_cua"];

/** Never rejects. */
export async function probeRuntime(): Promise<ProbeVerdict> {
  let runtime: CuaRuntime;
  try {
    runtime = resolveCUARuntime();
  } catch {
    return classifyProbeOutcome({ missingRuntime: true });
  }
  return classifyProbeOutcome(await observe(runtime));
}

async function observe(runtime: CuaRuntime): Promise<ProbeOutcome> {
  const stderr = new Tail(PROBE_STDERR_CAP);
  let errorCode = "UNKNOWN";
  const noteCode = (error: unknown) => {
    errorCode = (error as NodeJS.ErrnoException).code ?? errorCode;
  };
  const { timedOut, spawnError, exitCode } = await untilEnd(() => {
    try {
      const child = spawnInterpreter(runtime, PROBE_ARGS, environment(runtime), ["ignore", "ignore", "pipe"]);
      registerRuntimeChild(child);
      child.stderr?.setEncoding("utf8").on("data", (text) => stderr.add(text));
      return child.on("error", noteCode);
    } catch (error) {
      noteCode(error);
      throw error;
    }
  }, SELF_CHECK_TIMEOUT_MS);
  if (!spawnError) return { timedOut, exitCode, stderr: stderr.text };
  return { errorCode, badImage: !(await interpreterImageLooksValid(runtime.python)) };
}

/** Neither an engine that came over the air nor an inherited path may make up for what the runtime lacks. */
function environment(runtime: CuaRuntime): NodeJS.ProcessEnv {
  const isInherited = (name: string) => runtime.pyPath.length === 0 || name.toUpperCase() !== "PYTHONPATH";
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => isInherited(name)));
  return applyEngineRuntimePaths(env, runtime, null);
}

/** A file that can't be read is held by somebody, and not known to be damaged. */
async function interpreterImageLooksValid(path: string): Promise<boolean> {
  try {
    const file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4096)).finally(() => file.close());
    return peHeaderLooksValid(buffer.subarray(0, bytesRead));
  } catch {
    return true;
  }
}
