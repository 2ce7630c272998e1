import { powerMonitor } from "electron";
import { desktop } from "../desktop.ts";

export interface IdlePolicy {
  idleThresholdSeconds?: number;
  /** How often a detector looks. */
  pollIntervalMs?: number;
  treatLockedAsIdle?: boolean;
}

export const DEFAULT_IDLE_POLICY = { idleThresholdSeconds: 90, pollIntervalMs: 5000, treatLockedAsIdle: true };

/** Whether background work would disturb nobody. When Windows doesn't say, somebody may be there. */
export function isWorkstationIdle(
  policy: IdlePolicy = {},
  monitor?: Pick<Electron.PowerMonitor, "getSystemIdleState" | "getSystemIdleTime">,
): boolean {
  const threshold = policy.idleThresholdSeconds ?? DEFAULT_IDLE_POLICY.idleThresholdSeconds;
  try {
    const asked = monitor ?? powerMonitor;
    if (asked.getSystemIdleState(threshold) !== "locked") return asked.getSystemIdleTime() >= threshold;
    return policy.treatLockedAsIdle ?? DEFAULT_IDLE_POLICY.treatLockedAsIdle;
  } catch {
    return false;
  }
}

/** Nobody then sees what is shown, or can answer it. */
export function screenIsLocked(): boolean {
  try {
    return powerMonitor.getSystemIdleState(1) === "locked";
  } catch {
    return false;
  }
}

/** The whole seconds since the last key or mouse move; null when Windows doesn't say. */
export function workstationIdleSeconds(): number | null {
  try {
    return powerMonitor.getSystemIdleTime();
  } catch {
    return null;
  }
}

/** The same to the millisecond, for a card that must know whether somebody is there just now. */
export function idleSecondsNow(): number | null {
  try {
    const age = desktop().lastInputAge();
    // The system counts whole seconds only; the last one may be almost over.
    return age && age.ms >= 0 ? age.ms / 1000 : powerMonitor.getSystemIdleTime() + 0.999;
  } catch {
    return null;
  }
}
