import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { discardFiles, userDataPath } from "../../base/files/folders.ts";
import { log, messageOf } from "../../base/log.ts";
import { every } from "../../base/time/timing.ts";

const HEARTBEAT_MS = 1000;

let runs = 0;
let stopHeartbeat: (() => void) | null = null;

/** The agent drives the screen. Until the matching end, the recorders that learn from people look away. */
export function beginAgentActivity(): void {
  runs += 1;
  if (stopHeartbeat) return;
  touchSignal();
  stopHeartbeat = every(HEARTBEAT_MS, touchSignal);
}

export function endAgentActivity(): void {
  runs = Math.max(0, runs - 1);
  if (runs > 0 || !stopHeartbeat) return;
  stopHeartbeat();
  stopHeartbeat = null;
  discardLeftoverSignal();
}

/** Also at the start: a program that ended in a run has left it. One that can't be deleted goes stale by itself. */
export function discardLeftoverSignal(): void {
  if (runs === 0) discardFiles(signalPath());
}

export function agentActivityInFlight(): boolean {
  return runs > 0;
}

/** Tells a recorder where to look for the signal. */
export function envForRecorder(): { CORVANE_SHADOW_SUSPEND_FILE: string } {
  return { CORVANE_SHADOW_SUSPEND_FILE: signalPath() };
}

function signalPath(): string {
  return userDataPath("shadow", "suspend.signal");
}

function touchSignal(): void {
  const path = signalPath();
  const now = new Date();
  try {
    utimesSync(path, now, now);
  } catch {
    try {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, String(now.getTime()));
    } catch (error) {
      log("shadowSuspend", `touch failed: ${messageOf(error)}`);
    }
  }
}
