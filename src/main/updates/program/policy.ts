// How often the feed is asked, and what an update waits for.
import { clamp } from "../../../shared/clamp.ts";

const APP_UPDATE_POLL_HOURS_MIN = 0.1;
const APP_UPDATE_POLL_HOURS_MAX = 168;
const DEFAULT_CHECK_HOURS = 4;
const DOWNLOAD_BACKOFF_MAX_MULTIPLIER = 12;
/** After a visit the page still has a note to finish. */
const QUIET_AFTER_TRANSCRIBING_MS = 150_000;

export interface BusySignals {
  inflightChildren: number;
  liveCallOverlayActive: boolean;
  automationOverlayActive: boolean;
  /** A page records, or claims to be busy. */
  rendererRecording: boolean;
}

export function clampPollHours(raw: unknown): number {
  const hours = typeof raw === "string" ? Number(raw) : raw;
  if (typeof hours !== "number" || !Number.isFinite(hours) || hours <= 0) return DEFAULT_CHECK_HOURS;
  return clamp(hours, APP_UPDATE_POLL_HOURS_MIN, APP_UPDATE_POLL_HOURS_MAX);
}

export function pollHoursToMs(raw: unknown): number {
  return Math.round(clampPollHours(raw) * 3_600_000);
}

export function downloadBackoffMultiplier(failuresInARow: number): number {
  return Math.min(DOWNLOAD_BACKOFF_MAX_MULTIPLIER, 2 ** failuresInARow);
}

/** Not even a critical update cuts into any of these. */
export function criticalInstallAllowed(busy: BusySignals): boolean {
  const { inflightChildren, liveCallOverlayActive, automationOverlayActive, rendererRecording } = busy;
  return inflightChildren === 0 && !liveCallOverlayActive && !automationOverlayActive && !rendererRecording;
}

/** A critical update doesn't wait at night for the desk to be idle. */
export function isCriticalUpdate(info: unknown): boolean {
  const { critical } = Object(info);
  return critical === true || critical === "true";
}

export function personUpdateStep(seen: {
  transcribing: boolean;
  lastTranscribingAtMs: number | null;
  nowMs: number;
}): "wait_appointment" | "wait_quiet" | "go" {
  if (seen.transcribing) return "wait_appointment";
  const last = seen.lastTranscribingAtMs;
  return last !== null && seen.nowMs - last < QUIET_AFTER_TRANSCRIBING_MS ? "wait_quiet" : "go";
}
