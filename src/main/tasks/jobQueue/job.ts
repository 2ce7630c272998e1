/** What a job is, and what becomes of a damaged one: whatever may have been at work is kept for a person to look at. */

import { randomUUID } from "node:crypto";
import { z } from "zod";
import { isJsonObject, textOr } from "../../../shared/json.ts";
import { RISK_CLASSES, type RiskClass } from "../../../shared/runs/lane.ts";
import { log } from "../../base/log.ts";

const STATUSES = ["queued", "running", "done", "failed", "needs_signoff"] as const;
const CORRUPT_STATUS_ERROR = "corrupt status; manual review required";
const CORRUPT_RUNNING_ERROR = "corrupt running record; manual review required";

export interface AgentJob {
  id: string;
  pms_id: string;
  task_id: string;
  params: Record<string, unknown>;
  risk_class: RiskClass;
  status: (typeof STATUSES)[number];
  /** How often it was claimed. */
  attempts: number;
  created_at: string;
  started_at: string | null;
  finished_at: string | null;
  receipt_id: string | null;
  error: string | null;
}

const newJobSchema = z.object({
  pms_id: z.string().min(1),
  task_id: z.string().min(1),
  risk_class: z.enum(RISK_CLASSES),
  params: z.record(z.string(), z.unknown()).optional(),
});
export type NewJob = z.infer<typeof newJobSchema>;

export function queuedJob(given: NewJob): AgentJob {
  const { data, error } = newJobSchema.safeParse(given);
  if (data) return normalised({ ...data, params: { ...data.params }, id: `job_${randomUUID()}` }, "queued");
  const problems = error.issues.map(({ path, message }) => `${path.join(".") || "(root)"}: ${message}`);
  throw new Error(`AgentScheduler.enqueue: invalid job — ${problems.join("; ")}`);
}

/** The fields of a job that has failed just now. */
export function failedWith(error: string) {
  return { status: "failed", finished_at: new Date().toISOString(), error } as const;
}

export function readJobs(records: unknown[]): AgentJob[] {
  let corrupt = 0;
  const jobs = records.filter(isJsonObject).flatMap((record): AgentJob | [] => {
    if (["id", "pms_id", "task_id", "status", "risk_class"].some((field) => typeof record[field] !== "string")) {
      if (record.status !== "running") return [];
      return { ...normalised(record, "failed"), ...failedWith(CORRUPT_RUNNING_ERROR), receipt_id: null };
    }
    const status = STATUSES.find((known) => known === record.status);
    if (status) return normalised(record, status);
    corrupt += 1;
    return { ...normalised(record, "failed"), ...failedWith(CORRUPT_STATUS_ERROR) };
  });
  const dropped = records.length - jobs.length;
  if (dropped > 0) log("agenda", `dropped ${dropped} malformed non-running job record(s) on load`);
  if (corrupt > 0) log("agenda", `routed ${corrupt} corrupt-status job record(s) to failed on load`);
  return jobs;
}

function normalised(record: Record<string, unknown>, status: AgentJob["status"]): AgentJob {
  const { params, attempts } = record;
  return {
    id: textOr(record.id, null) ?? `job_corrupt_${randomUUID()}`,
    pms_id: textOr(record.pms_id, ""),
    task_id: textOr(record.task_id, ""),
    params: typeof params === "object" && params !== null ? (params as AgentJob["params"]) : {},
    // A job whose risk is unknown must never run twice.
    risk_class: RISK_CLASSES.find((known) => known === record.risk_class) ?? "high_risk_write",
    status,
    attempts: typeof attempts === "number" && attempts >= 0 ? attempts : 0,
    created_at: textOr(record.created_at, null) ?? new Date().toISOString(),
    started_at: textOr(record.started_at, null),
    finished_at: textOr(record.finished_at, null),
    receipt_id: textOr(record.receipt_id, null),
    error: textOr(record.error, null),
  };
}
