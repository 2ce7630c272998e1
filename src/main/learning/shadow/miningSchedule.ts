// When the recordings are mined without anybody asking: soon after the start, now and then, and when there is news.
import { log } from "../../base/log.ts";
import { every } from "../../base/time/timing.ts";
import {
  backgroundCuaGate,
  type GateAcquireResult,
  runtimeHealthyForBackground,
} from "../../engine/gates/backgroundGate.ts";
import { mining, passInFlight, shadowMineNow } from "./mining.ts";
import { recorderStatus, shadowIsOn } from "./state.ts";

const MINE_TICK_MS = 10 * 60_000;
const MINE_FLOOR_MS = 4 * 60 * 60_000;
const STARTUP_MINE_DELAY_MS = 2 * 60_000;
const PROMPT_MINE_DELAY_MS = 5000;
const LATEST_RETRY_MS = 60_000;

type PromptReason = "session-rotated" | "recorder-stopped" | "demo-finish" | "demo-discard" | "demo-failed";
type Refusal = Extract<GateAcquireResult, { ok: false }>;

let stopTicks: (() => void) | null = null;
let startupTimer: NodeJS.Timeout | undefined;
let promptTimer: NodeJS.Timeout | undefined;
let rerunReason: PromptReason | null = null;

export function ensureMineTimers(): void {
  if (stopTicks) return;
  stopTicks = every(MINE_TICK_MS, tick);
  startupTimer = setTimeout(() => timerMine("startup"), STARTUP_MINE_DELAY_MS).unref();
}

export function clearMineTimers(): void {
  stopTicks?.();
  stopTicks = null;
  clearTimeout(startupTimer);
  clearTimeout(promptTimer);
  promptTimer = undefined;
  rerunReason = null;
  mining.captureActivity = false;
}

/** Asks for a pass in a few seconds. All that ask during a pass get one more after it. */
export function requestPromptMine(reason: PromptReason): void {
  if (!shadowIsOn()) return;
  const pass = passInFlight();
  if (pass) {
    rerunReason = reason;
    void pass.then(rerun);
  } else if (!promptTimer) {
    promptIn(PROMPT_MINE_DELAY_MS, reason, true);
  }
}

function rerun(): void {
  const reason = rerunReason;
  rerunReason = null;
  if (reason) requestPromptMine(reason);
}

function promptIn(ms: number, reason: PromptReason, mayRetry: boolean): void {
  promptTimer = setTimeout(async () => {
    promptTimer = undefined;
    const refusal = await timerMine(`prompt:${reason}`);
    if (refusal?.reason !== "min_interval" || !mayRetry || promptTimer) return;
    promptIn(Math.min(refusal.retryInMs + 250, LATEST_RETRY_MS), reason, false);
  }, ms).unref();
}

function tick(): void {
  if (!recorderStatus.running) return;
  if (mining.captureActivity) void timerMine("tick:activity");
  else if (performance.now() - mining.lastStartedAt >= MINE_FLOOR_MS) void timerMine("tick:floor");
}

/** A pass in the background slot. Answers the gate's refusal, if that is what kept it from running. */
async function timerMine(reason: string): Promise<Refusal | null> {
  // The verdict can take a minute and a half, in which the consent may go.
  if (!shadowIsOn() || !(await runtimeHealthyForBackground()) || !shadowIsOn()) return null;
  const slot = backgroundCuaGate.tryAcquire();
  if (!slot.ok) return slot;
  const { ok, sessions_mined = 0, proposals_created = 0, retention_deleted = 0, error } = await shadowMineNow();
  slot.release({ ok });
  const counts = `mined=${sessions_mined} proposals+=${proposals_created} retention_deleted=${retention_deleted}`;
  log("shadow-mine", `trigger=${reason} ok=${ok} ${counts}${error ? ` error=${error}` : ""}`);
  return null;
}
