// What one look at the web app's deployment means.
import { log, messageOf } from "../../base/log.ts";

const DEPLOYMENT_ID_HEADER = "x-appwrite-deployment-id";
const MAX_DEPLOYMENT_ID_LENGTH = 128;
const BASELINE_RETRY_MS = 60_000;
const WEB_REFRESH_POLL_MS = 60 * 60_000;
/**
 * Both limits must be reached. At one look an hour, failures at 0, 1 and 2 hours are enough; at
 * one a minute, the third failure is still far too early.
 */
const OBSERVE_FAILURE_INCIDENT_MIN_COUNT = 3;
const OBSERVE_FAILURE_INCIDENT_MIN_MS = 2 * 60 * 60_000;

/**
 * One object lives through all ticks, and `runPollTick` changes it in place.
 */
export function createWebRefreshTickState() {
  return {
    /** The deployment that the page runs, or will after its reload. */
    baselineId: null as string | null,
    observeFailures: 0,
    failureStreakStartMs: 0,
    failureStreakReported: false,
  };
}

type TickState = ReturnType<typeof createWebRefreshTickState>;

interface DeploymentPollDecision {
  action: "none" | "adopt" | "refresh";
  baselineId: string | null;
}

interface PollDeps {
  /** Null when the web app didn't say. */
  observe(): Promise<string | null>;
  scheduleReload(logLine: string, deploymentId: string): void;
  reportFailureStreak(): void;
}

export async function runPollTick(state: TickState, deps: PollDeps): Promise<void> {
  // Only null counts as a failure here; a rejection goes to the caller and leaves the state as it
  // was.
  const id = await deps.observe();
  if (id === null) return noteFailure(state, deps);
  // One success ends the streak, so a later one is timed and reported anew.
  Object.assign(state, { observeFailures: 0, failureStreakStartMs: 0, failureStreakReported: false });
  const { action, baselineId } = evaluateDeploymentPoll(state.baselineId, id);
  if (action === "none") return;
  try {
    if (action === "adopt") log("web-refresh", `baseline web deployment ${id}`);
    else deps.scheduleReload(`new web deployment ${id} live — reloading renderer (workstation idle)`, id);
    // Set only after the scheduling went through. If that throws, the old baseline stays, and the
    // next tick sees the same id as new and tries again.
    state.baselineId = baselineId;
  } catch (error) {
    log("web-refresh", `reload scheduling failed: ${messageOf(error)}`);
  }
}

/** The first id that is seen is no reason to reload; every other one after it is, also an older one. */
export function evaluateDeploymentPoll(baselineId: string | null, observedId: string | null): DeploymentPollDecision {
  // Seen in turn, a, b, b, a gives adopt, refresh, none, refresh.
  if (observedId === null || observedId === baselineId) return { action: "none", baselineId };
  return { action: baselineId === null ? "adopt" : "refresh", baselineId: observedId };
}

export function deploymentIdFromResponse(headers: Headers): string | null {
  return normalizeDeploymentId(headers.get(DEPLOYMENT_ID_HEADER));
}

/**
 * A blank or overlong id becomes null, just like a missing header, and so counts as a failed look.
 */
export function normalizeDeploymentId(raw: string | null): string | null {
  const id = raw?.trim();
  return id && id.length <= MAX_DEPLOYMENT_ID_LENGTH ? id : null;
}

/**
 * Until a first id is known a new deployment can't be told from the running one, so the looks come
 * each minute, then hourly.
 */
export function nextPollDelayMs(baselineId: string | null): number {
  return baselineId === null ? BASELINE_RETRY_MS : WEB_REFRESH_POLL_MS;
}

export function shouldReportObserveFailureStreak(failures: number, ageMs: number, alreadyReported: boolean): boolean {
  return !alreadyReported && failures >= OBSERVE_FAILURE_INCIDENT_MIN_COUNT && ageMs >= OBSERVE_FAILURE_INCIDENT_MIN_MS;
}

function noteFailure(state: TickState, deps: PollDeps): void {
  state.observeFailures += 1;
  // The age runs from the first failure, which itself has an age of about 0.
  if (state.observeFailures === 1) state.failureStreakStartMs = Date.now();
  const ageMs = Date.now() - state.failureStreakStartMs;
  if (!shouldReportObserveFailureStreak(state.observeFailures, ageMs, state.failureStreakReported)) return;
  // Set before the call, so a streak is reported once even if reporting throws.
  state.failureStreakReported = true;
  deps.reportFailureStreak();
}
