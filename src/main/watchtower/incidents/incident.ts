import { hostname } from "node:os";
import type { WatchtowerIncident } from "../../../shared/channels/upkeep/watchtower.ts";
import { sha256 } from "../../base/texts/sha256.ts";
import { TARNEL_VERSION } from "../../base/texts/version.ts";
import { localDay } from "../../base/time/localDay.ts";
import { cachedEngineVersion } from "./engineVersion.ts";
import { capFrames } from "./traceFrames.ts";

/** One thing that went wrong, as its finder tells it. */
export interface WatchtowerIncidentInput {
  source: "tarnel";
  /** One of `WATCHTOWER_ERROR_CODES`. */
  errorCode: string;
  taskId?: string;
  pmsId?: string;
  /** The road that failed: an engine run's lane, or "crash", "runtime" and the like. */
  lane?: string;
  runId?: string;
  bundleId?: string;
  escalationReason?: string;
  exceptionClass?: string;
  /** "<file>:<line>:<function>" each. */
  traceFrames?: readonly string[];
  stepTimeline?: readonly unknown[];
  durationMs?: number;
  /** The engine version concerned, when it isn't the running one. */
  cuaVersion?: string;
  engine?: string;
  machineLabel?: string;
  nowMs?: number;
}

export function buildWatchtowerIncident(input: WatchtowerIncidentInput): WatchtowerIncident {
  const { nowMs = Date.now(), traceFrames = [], stepTimeline = [], durationMs = Number.NaN } = input;
  const ts = new Date(nowMs).toISOString();
  const errorCode = input.errorCode.slice(0, 40);
  return withoutGaps({
    id: computeIncidentId("", input.runId ?? "", errorCode, ts),
    day: localDay(nowMs),
    ts,
    source: input.source,
    error_code: errorCode,
    machine_label: (input.machineLabel || tarnelMachineLabel()).slice(0, 64),
    tarnel_version: TARNEL_VERSION,
    task_id: input.taskId?.slice(0, 64),
    pms_id: input.pmsId?.slice(0, 64),
    lane: input.lane?.slice(0, 24),
    run_id: input.runId?.slice(0, 64),
    bundle_id: input.bundleId?.slice(0, 128),
    escalation_reason: input.escalationReason?.slice(0, 500),
    exception_class: input.exceptionClass?.slice(0, 120),
    trace_frames: traceFrames.length > 0 ? JSON.stringify(capFrames(traceFrames)) : undefined,
    step_timeline: stepTimeline.length > 0 ? JSON.stringify(stepTimeline).slice(0, 8000) : undefined,
    duration_ms: Number.isFinite(durationMs) ? Math.max(0, Math.round(durationMs)) : undefined,
    cua_version: (input.cuaVersion || cachedEngineVersion())?.slice(0, 24),
    engine: input.engine?.slice(0, 16),
  });
}

/** The same run, code and millisecond are the same incident. */
export function computeIncidentId(clinicId: string, runId: string, errorCode: string, ts: string): string {
  const hash = sha256(`${clinicId}|${runId}|${errorCode}|${ts}`);
  return `inc_${hash.slice(0, 40)}`;
}

/** What this workstation is called in everything that reaches the maker. */
export function tarnelMachineLabel(): string {
  try {
    return hostname().slice(0, 64) || "unknown-host";
  } catch {
    return "unknown-host";
  }
}

function withoutGaps(incident: WatchtowerIncident): WatchtowerIncident {
  const known = Object.entries(incident).filter(([, value]) => value !== undefined && value !== "");
  return Object.fromEntries(known) as WatchtowerIncident;
}
