import type { ChildProcess } from "node:child_process";
import { log, messageOf } from "../../base/log.ts";
import { getSettings, saveSettings } from "../../base/settings.ts";
import { killProcessTree } from "../../platform/processes.ts";
import { isRendererRecording } from "../../webApp/claims/recordingClaims.ts";
import { backgroundCuaGate, runtimeHealthyForBackground } from "../gates/backgroundGate.ts";
import { isPopularTaskInFlight } from "../gates/oneRun.ts";
import { isRepairCommitting } from "../gates/repairCommit.ts";
import { busyElsewhere } from "../ports.ts";
import { inflightChildCount, registerRuntimeChild } from "../process/children.ts";
import { untilEnd } from "../process/ending.ts";
import { engineChildEnvironment } from "../process/environment.ts";
import { resolveCUARuntime } from "../process/runtime.ts";
import { spawnEngine } from "../process/spawnEngine.ts";

const FIRST_AFTER_MS = 30_000;
const EVERY_MS = 10 * 60_000;
const LONGEST_WARMUP_MS = 60_000;

let timer: NodeJS.Timeout | undefined;
let warming: ChildProcess | null = null;

/** Starts the engine for a moment now and then, so that it is quick when somebody waits for it. */
export function scheduleEngineWarmup(firstAfterMs = FIRST_AFTER_MS): void {
  clearTimeout(timer);
  timer = setTimeout(() => {
    scheduleEngineWarmup(EVERY_MS);
    void warmUp().catch((error) => log("engine", `warm-up failed: ${messageOf(error)}`));
  }, firstAfterMs).unref();
}

export function stopEngineWarmup(): void {
  clearTimeout(timer);
  timer = undefined;
  cancelEngineWarmup("quit");
}

/** Ends a warm-up that is going on; whether there was one. After a real run the engine is warm, so the next one waits. */
export function cancelEngineWarmup(reason: "run" | "off" | "quit"): boolean {
  if (reason === "run" && timer) scheduleEngineWarmup(EVERY_MS);
  if (!warming) return false;
  log("engine", `warm-up cancelled: ${reason}`);
  killProcessTree(warming);
  warming = null;
  return true;
}

export interface EngineWarmupToggle {
  enabled: boolean;
  /** Whether warm-up happens now: the environment may have switched it off. */
  effective: boolean;
  stoppedRunning: boolean;
}

export function setEngineWarmupEnabled(enabled: boolean): EngineWarmupToggle {
  saveSettings({ engineWarmup: { enabled } });
  const effective = warmupInForce();
  return { enabled, effective, stoppedRunning: !effective && cancelEngineWarmup("off") };
}

/** One warm-up, unless somebody needs the computer or the engine; what kept it from happening, if anything did. */
export async function warmUp(): Promise<string | null> {
  if (!warmupInForce()) return "off";
  if (!(await runtimeHealthyForBackground())) return "unhealthy";
  const busy = busyReason();
  if (busy) return busy;
  const slot = backgroundCuaGate.tryAcquire({ restartsThrottle: false });
  if (!slot.ok) return slot.reason;

  let child: ChildProcess | null = null;
  const end = await untilEnd(() => {
    const runtime = resolveCUARuntime();
    child = spawnEngine(runtime, ["probe"], engineChildEnvironment(runtime), "ignore");
    registerRuntimeChild(child);
    warming = child;
    return child;
  }, LONGEST_WARMUP_MS);
  if (warming === child) warming = null;
  const ok = end.exitCode === 0;
  const spawnError = end.spawnError !== undefined;
  // An engine that refuses or doesn't finish a warm-up may still serve those who learn.
  slot.release({ ok, spawnError, deferred: !ok && !spawnError });
  return null;
}

function warmupInForce(): boolean {
  const forcedOff = /^(0|off|false|no)$/i.test(process.env.CORVANE_ENGINE_WARMUP?.trim() ?? "");
  return !forcedOff && getSettings().engineWarmup?.enabled !== false;
}

/** A question that fails counts as busy. */
function busyReason(): string | null {
  try {
    if (isRepairCommitting()) return "repair";
    if (isPopularTaskInFlight() || inflightChildCount() > 0) return "run";
    if (isRendererRecording()) return "recording";
    return busyElsewhere();
  } catch {
    return "probe";
  }
}
