import { buildSettings } from "../../base/buildSettings.ts";
import { messageOf } from "../../base/log.ts";
import { isRepairCommitting } from "../../engine/gates/repairCommit.ts";
import { Tail } from "../../engine/output/Tail.ts";
import { registerRuntimeChild } from "../../engine/process/children.ts";
import { untilEnd } from "../../engine/process/ending.ts";
import { applyEngineRuntimePaths, type CuaRuntime, resolveCUARuntime } from "../../engine/process/runtime.ts";
import { spawnEngine } from "../../engine/process/spawnEngine.ts";

const SMOKE_TEST_TIMEOUT_MS = 60_000;
const LAST_WORDS = 300;

/** Has a staged engine test itself. It passes by ending well and by saying so. Never rejects. */
export async function smokeTest(sourceDir: string): Promise<{ ok: boolean; detail: string }> {
  if (isRepairCommitting()) return { ok: false, detail: "install repair in progress" };
  let runtime: CuaRuntime;
  try {
    runtime = resolveCUARuntime();
  } catch (error) {
    return { ok: false, detail: `no cua runtime: ${messageOf(error)}` };
  }

  const token = buildSettings.cuaSelfTestToken;
  const isRealToken = token.trim() !== "" && !token.includes("PLACEHOLDER");
  const output = new Tail(Math.max(LAST_WORDS, token.length));
  let saidToken = false;
  const hear = (text: string) => {
    saidToken ||= isRealToken && (output.text + text).includes(token);
    output.add(text);
  };

  const end = await untilEnd(() => {
    const child = spawnEngine(runtime, ["selftest"], environment(runtime, sourceDir), ["ignore", "pipe", "pipe"]);
    registerRuntimeChild(child);
    for (const stream of [child.stdout, child.stderr]) stream?.setEncoding("utf8").on("data", hear);
    return child;
  }, SMOKE_TEST_TIMEOUT_MS);

  if (end.timedOut) return { ok: false, detail: "smoke test timed out" };
  if (end.spawnError) return { ok: false, detail: end.spawnError };
  if (end.exitCode === 0 && saidToken) return { ok: true, detail: "ok" };
  return { ok: false, detail: `exit=${end.exitCode} out=${output.text.slice(-LAST_WORDS)}` };
}

/** Neither the active engine nor an inherited path may make up for what the staged one lacks. */
function environment(runtime: CuaRuntime, sourceDir: string): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => name.toUpperCase() !== "PYTHONPATH");
  const env = { ...Object.fromEntries(own), CORVANE_DRY_RUN: "true", CORVANE_TELEMETRY_ENABLED: "false" };
  return applyEngineRuntimePaths(env, runtime, sourceDir);
}
