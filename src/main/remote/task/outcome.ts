// What the operator hears of a task: codes, flags and counts. Its rows and its sentence may name a patient, and stay here.
import type { PopularTaskResult } from "../../../shared/runs/popularTasks.ts";

/** Words of the sentences that the runner and the adapters give. The first that fits counts. */
const DETAIL_CODES = [
  ["none", /^$/],
  ["busy", /another automation/],
  ["skill_absent", /hasn't learned|has not learned/],
  ["pms_window_absent", /isn't open|is not open|window absent/],
  ["pms_not_running", /isn't running|is not running|^(?=.*no )(?=.* tab found)/s],
  ["pms_window_closed", /was closed/],
  ["pms_hung", /not responding/],
  ["agent_stuck", /got stuck/],
  ["needs_attended", /only while someone is watching/],
  ["unattended_refused", /unattended/],
  ["timeout", /timed out|time budget|ran out of time|ran too long/],
  ["cancelled", /cancel/],
  ["empty_day", /nothing is on the schedule|empty/],
] as const;

type DetailCode = (typeof DETAIL_CODES)[number][0] | "other";

export interface RemoteTaskOutcome {
  label: string;
  /** What "pull_bundle" takes. Null when the adapter doesn't hand the trace on, or no engine was started. */
  run_id: string | null;
  success: boolean;
  partial: boolean;
  cancelled: boolean;
  refusal_code: string | null;
  detail_code: DetailCode;
  detail_len: number;
  receipt_id: string | null;
  engine: string | null;
  mode: string | null;
  duration_ms: number;
  rows: number;
  error?: "adapter_threw";
}

export interface TaskEnd {
  label: string;
  runId: string | null;
  startedAtMs: number;
  endedAtMs: number;
  result: Partial<PopularTaskResult>;
}

export function runTaskOutcome({ label, runId, startedAtMs, endedAtMs, result }: TaskEnd): RemoteTaskOutcome {
  return {
    label,
    run_id: runId,
    success: result.success === true,
    partial: result.partial === true,
    cancelled: result.cancelled === true,
    refusal_code: result.refusal_code ?? null,
    detail_code: detailCode(result.detail),
    detail_len: result.detail?.length ?? 0,
    receipt_id: result.receiptId ?? null,
    engine: result.engine ?? null,
    mode: result.mode?.slice(0, 32) ?? null,
    duration_ms: Math.max(0, endedAtMs - startedAtMs),
    rows: result.rows?.length ?? result.rowCount ?? 0,
  };
}

export function detailCode(detail = ""): DetailCode {
  const text = detail.toLowerCase();
  return DETAIL_CODES.find(([, words]) => words.test(text))?.[0] ?? "other";
}
