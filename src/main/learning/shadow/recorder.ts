// Keeps one shadow recorder running while there is consent: starts it, brings it back when it dies, stops it.
import type { ShadowRecorderStatus } from "../../../shared/channels/clinic/learning.ts";
import { log, messageOf } from "../../base/log.ts";
import { doneWithin, unlessAborted } from "../../base/time/timing.ts";
import { CUAUnavailableError } from "../../engine/errors.ts";
import {
  backgroundCuaGate,
  FAST_FAIL_MS,
  runtimeHealthyForBackground,
  type SpawnOutcome,
} from "../../engine/gates/backgroundGate.ts";
import { isRepairCommitting } from "../../engine/gates/repairCommit.ts";
import { EXIT_NO_CONSENT } from "../engineValues.ts";
import { completeGrant, type Grant, syncConsent } from "./cli.ts";
import { type RecorderEnd, spawnRecorder } from "./recorderChild.ts";
import { consentMark, patchShadowSettings, recorderStatus, shadowIsOn, shadowSettings } from "./state.ts";

const MAX_RESTARTS_PER_HOUR = 5;
const RESTART_WINDOW_MS = 60 * 60_000;
const FIRST_RESTART_MS = 5000;
const LATEST_RESTART_MS = 60_000;
const STOP_WAIT_MS = 3000;

let recorder: { kill(): void; closed: Promise<void>; stopRequested: boolean } | null = null;
let starting: { done: Promise<void>; stop: AbortController } | null = null;
let restartTimes: number[] = [];
let restartTimer: NodeJS.Timeout | undefined;
let gateRefusalLogged = false;
let quitting = false;

/** Starts it if there is consent and none runs. Resolves when this attempt is over, and never fails. */
export function startShadowRecorder(): Promise<void> {
  if (starting && !starting.stop.signal.aborted) return starting.done;
  if (quitting || isRepairCommitting() || (recorder && !recorder.stopRequested)) return Promise.resolve();
  if (!shadowIsOn() || consentMark.refused) {
    recorderStatus.downReason = shadowIsOn() ? "consent_refused" : "disabled";
    return Promise.resolve();
  }
  recorderStatus.downReason = "starting";
  const stop = new AbortController();
  const done = gatedStart(stop.signal, starting?.done)
    .catch((error) => {
      if (!stop.signal.aborted) restartAfter(messageOf(error));
    })
    .finally(() => {
      if (starting?.stop === stop) starting = null;
    });
  starting = { done, stop };
  return done;
}

/** No start that was asked for earlier survives it. Resolves when the recorder has closed, or has had 3 s to. */
export async function stopShadowRecorder(): Promise<void> {
  clearTimeout(restartTimer);
  starting?.stop.abort();
  if (recorder) {
    recorder.stopRequested = true;
    recorder.kill();
  } else if (recorderStatus.downReason !== "disabled") {
    recorderStatus.downReason = "stopped";
  }
  await Promise.all([starting?.done, recorder && doneWithin(recorder.closed, STOP_WAIT_MS)]);
}

export function stopRecorderForGood(): void {
  quitting = true;
  void stopShadowRecorder();
}

/** A person has consented anew: what kept the recorder down counts no more. */
export function forgetRecorderFailures(): void {
  consentMark.refused = false;
  restartTimes = [];
}

export function readRecorderStatus(): ShadowRecorderStatus {
  return { ...recorderStatus, restartsThisHour: recentRestarts().length };
}

async function gatedStart(stopped: AbortSignal, stoppedStart?: Promise<void>): Promise<void> {
  const grant = storedGrant();
  await stoppedStart;
  if (recorder) await unlessAborted(doneWithin(recorder.closed, STOP_WAIT_MS), stopped);
  const healthy = await unlessAborted(runtimeHealthyForBackground(), stopped);
  stopped.throwIfAborted();
  recorderStatus.downReason = "starting";
  // The last one is still dying.
  if (recorder) return startIn(FIRST_RESTART_MS);
  if (!healthy) {
    recorderStatus.lastError = "recorder not started: the CUA runtime failed its startup self-check";
    recorderStatus.downReason = "runtime_unhealthy";
    return;
  }

  const slot = backgroundCuaGate.tryAcquire();
  if (!slot.ok && !gateRefusalLogged) {
    log("shadow-recorder", `start blocked by the background gate (${slot.reason}) — retrying until it clears`);
  }
  gateRefusalLogged = !slot.ok;
  if (slot.ok) return syncAndSpawn(grant, stopped, slot.release);
  if (slot.reason === "cooldown") recorderStatus.downReason = "spawn_cooldown";
  startIn(Math.max(slot.retryInMs + 1000, FIRST_RESTART_MS));
}

function storedGrant(): Grant {
  const stored = shadowSettings();
  const grant = completeGrant(stored);
  if (!stored.clinicId?.trim() || !stored.grantedBy?.trim()) {
    patchShadowSettings({ clinicId: grant.clinicId, grantedBy: grant.grantedBy, grantedAt: new Date().toISOString() });
  }
  return grant;
}

async function syncAndSpawn(grant: Grant, stopped: AbortSignal, release: (outcome: SpawnOutcome) => void) {
  try {
    const docVersion = (await syncConsent(grant))?.doc_version;
    if (docVersion && docVersion !== shadowSettings().docVersion) patchShadowSettings({ docVersion });
  } catch (error) {
    release({ ok: false, spawnError: error instanceof CUAUnavailableError });
    throw new Error(`consent sync failed: ${messageOf(error)}`);
  }
  try {
    if (!shadowIsOn()) recorderStatus.downReason = "disabled";
    else if (stopped.aborted || isRepairCommitting()) recorderStatus.downReason = "stopped";
    else {
      const { kill, ended } = spawnRecorder();
      recorder = { kill, closed: ended.then(onRecorderDown), stopRequested: false };
    }
    // The gate hears of this start when the recorder announces itself, or dies young.
    release({ deferred: true });
  } catch (error) {
    release({ ok: false, spawnError: true });
    throw error;
  }
}

function onRecorderDown({ exitCode, signal, stderrTail, livedMs }: RecorderEnd): void {
  const wasStopped = recorder?.stopRequested;
  recorder = null;
  recorderStatus.running = false;
  recorderStatus.suspended = false;
  if (wasStopped) {
    recorderStatus.downReason = "stopped";
  } else if (exitCode === EXIT_NO_CONSENT) {
    consentMark.refused = true;
    recorderStatus.lastError = "recorder stopped: consent missing or inactive";
    recorderStatus.downReason = "consent_refused";
  } else {
    if (livedMs < FAST_FAIL_MS) backgroundCuaGate.noteFailure();
    const cause = signal ? `signal ${signal}` : `code ${exitCode ?? "unknown"}`;
    const failure = `recorder exited (${cause})${stderrTail && ` — ${stderrTail.slice(-300)}`}`;
    log("shadow-recorder", failure);
    restartAfter(failure);
  }
}

function restartAfter(failure: string): void {
  recorderStatus.lastError = failure;
  restartTimes = recentRestarts();
  const restarts = restartTimes.length;
  if (restarts >= MAX_RESTARTS_PER_HOUR) {
    recorderStatus.downReason = "too_many_restarts";
    log("shadow-recorder", `${restarts} restarts in the last hour — staying down`);
    return;
  }
  restartTimes.push(performance.now());
  recorderStatus.downReason = "restarting";
  startIn(Math.min(FIRST_RESTART_MS * 2 ** restarts, LATEST_RESTART_MS));
}

function startIn(ms: number): void {
  clearTimeout(restartTimer);
  restartTimer = setTimeout(startShadowRecorder, ms).unref();
}

function recentRestarts(): number[] {
  return restartTimes.filter((time) => performance.now() - time < RESTART_WINDOW_MS);
}
