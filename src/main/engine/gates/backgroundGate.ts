import { log } from "../../base/log.ts";
import { withTimeout } from "../../base/time/timing.ts";
import { runtimeHealthSettled } from "../ports.ts";

export interface BackgroundGateConfig {
  maxConsecutiveFailures?: number;
  cooldownMs?: number;
  minIntervalMs?: number;
  fastFailMs?: number;
  busyMaxHoldMs?: number;
  /** In ms from whenever; it must never be set back. */
  now?: () => number;
  onTrip?: (message: string) => void;
}

/** How what was started ended. `deferred` leaves the verdict to a later `noteSuccess` or `noteFailure`. */
export interface SpawnOutcome {
  ok?: boolean;
  spawnError?: boolean;
  deferred?: boolean;
}

export type GateAcquireResult =
  | { ok: true; release: (outcome: SpawnOutcome) => void }
  | { ok: false; reason: "busy" | "cooldown" | "min_interval"; retryInMs: number };

export interface GateState {
  busy: boolean;
  lastSpawnAt: number;
  consecutiveFailures: number;
  coolingUntil: number;
}

export const BREAKER_MAX_CONSECUTIVE_FAILURES = 3;
export const BREAKER_COOLDOWN_MS = 15 * 60_000;
export const BACKGROUND_MIN_SPAWN_INTERVAL_MS = 15_000;
export const FAST_FAIL_MS = 10_000;
export const BUSY_MAX_HOLD_MS = 15 * 60_000;
const RUNTIME_PROBE_MAX_WAIT_MS = 90_000;

/**
 * One slot for everything that starts the engine without a person waiting for it. Starts keep their distance, and
 * after some quick failures in a row nobody starts for a while.
 */
export function createBackgroundCuaGate(config: BackgroundGateConfig = {}) {
  const {
    maxConsecutiveFailures = BREAKER_MAX_CONSECUTIVE_FAILURES,
    cooldownMs = BREAKER_COOLDOWN_MS,
    minIntervalMs = BACKGROUND_MIN_SPAWN_INTERVAL_MS,
    fastFailMs = FAST_FAIL_MS,
    busyMaxHoldMs = BUSY_MAX_HOLD_MS,
    now = () => performance.now(),
    onTrip = (message: string) => log("cua-gate", message),
  } = config;
  let holder: symbol | null = null;
  let heldSince = 0;
  let lastSpawnAt = Number.NEGATIVE_INFINITY;
  let consecutiveFailures = 0;
  let coolingUntil = 0;

  function noteSuccess(): void {
    consecutiveFailures = 0;
  }

  function noteFailure(): void {
    consecutiveFailures += 1;
    if (consecutiveFailures < maxConsecutiveFailures) return;
    consecutiveFailures = 0;
    coolingUntil = now() + cooldownMs;
    onTrip(
      `circuit breaker OPEN: ${maxConsecutiveFailures} consecutive fast background CUA spawn failures — ` +
        `background spawns paused for ${minutes(cooldownMs)} min`,
    );
  }

  function grant(at: number): (outcome: SpawnOutcome) => void {
    const mine = Symbol("grant");
    let released = false;
    holder = mine;
    heldSince = at;
    return ({ ok, spawnError, deferred }) => {
      if (released) return;
      released = true;
      if (holder === mine) holder = null;
      if (deferred) return;
      if (spawnError || (!ok && now() - at < fastFailMs)) noteFailure();
      else noteSuccess();
    };
  }

  return {
    /** Never waits. With `restartsThrottle` false the next start need not keep its distance from this one. */
    tryAcquire({ restartsThrottle = true } = {}): GateAcquireResult {
      const at = now();
      if (holder && at - heldSince >= busyMaxHoldMs) {
        holder = null;
        onTrip(`reclaimed the background slot after ${minutes(busyMaxHoldMs)} min — a caller leaked its release`);
      }
      if (holder) return { ok: false, reason: "busy", retryInMs: minIntervalMs };
      if (at < coolingUntil) return { ok: false, reason: "cooldown", retryInMs: coolingUntil - at };
      const wait = minIntervalMs - (at - lastSpawnAt);
      if (wait > 0) return { ok: false, reason: "min_interval", retryInMs: wait };
      if (restartsThrottle) lastSpawnAt = at;
      return { ok: true, release: grant(at) };
    },
    noteSuccess,
    noteFailure,
    state(): GateState {
      return { busy: holder !== null, lastSpawnAt, consecutiveFailures, coolingUntil };
    },
  };
}

export const backgroundCuaGate = createBackgroundCuaGate();

/** False only when the engine's runtime is known to be damaged. */
export async function runtimeHealthyForBackground(maxWaitMs = RUNTIME_PROBE_MAX_WAIT_MS): Promise<boolean> {
  try {
    return await withTimeout(runtimeHealthSettled(), maxWaitMs, "no verdict yet");
  } catch {
    return true;
  }
}

function minutes(ms: number): number {
  return Math.round(ms / 60_000);
}
