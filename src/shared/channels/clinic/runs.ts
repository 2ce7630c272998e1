/*
 * Defines what the web app may ask the agent to do on screen, and the shapes of the results and
 * receipts that come back. A popular task is named from a fixed list, while a scoped task carries
 * a routine, whose own text sits one level down at brief.brief. The routine's last check compares
 * two booleans: "read-charts" with no patients gives true === false and is refused, while
 * "read-schedule" with none gives false === false and passes. Receipts are listed as summaries
 * first, then fetched whole by id, with null as a possible answer.
 */
import { z } from "zod";
import type { RecordRead } from "../../records/record.ts";
import { adapterIdSchema, daySchema, patientIdSchema } from "../../records/writes.ts";
import type { CuaFailure } from "../../runs/failure.ts";
import type { CuaLane } from "../../runs/lane.ts";
import { POPULAR_TASK_IDS, type PopularTaskDelta, type PopularTaskResult } from "../../runs/popularTasks.ts";
import { event, request, webApp } from "../channel.ts";

/**
 * Renamed so that the request schemas below can use it as a shorthand property and the field is
 * called adapterId on the wire.
 */
const adapterId = adapterIdSchema;

/** A read-only job on screen, written for this one occasion. */
export const routine = z
  .strictObject({
    kind: z.enum(["read-schedule", "read-charts"]),
    brief: z.string().min(1).max(600),
    dayISO: z.string().regex(/^\d{4}-\d{2}-\d{2}$/, "dayISO must be YYYY-MM-DD"),
    scope: z
      .array(
        z.strictObject({
          patientId: patientIdSchema,
          patientName: z.string().min(1).max(255),
          dob: daySchema.optional(),
          pmsExternalId: z.string().min(1).max(64).optional(),
          appointmentAt: z.string().min(1).max(40),
        }),
      )
      .max(5),
    pull: z
      .array(z.enum(["reason", "alerts", "meds", "allergies", "last-visit", "treatment-plan", "imaging", "balance"]))
      .max(8),
    stepCap: z.int().min(1).max(45),
    timeoutMs: z
      .int()
      .min(1)
      .max(20 * 60_000),
    readOnly: z.literal(true),
    runId: z.string().min(1).max(100),
  })
  .refine(({ kind, scope }) => (kind === "read-charts") === scope.length > 0, {
    message: "read-charts names 1..5 patients; read-schedule names none",
  });

export interface ScopedScreenResult {
  /**
   * "timeout" and "step-cap" are endings apart from "failed". A routine's own limits are at most
   * 20 * 60,000 = 1,200,000 ms and 45 steps.
   */
  status: "done" | "partial" | "timeout" | "step-cap" | "cancelled" | "needs-person" | "failed";
  steps: number;
  durationMs: number;
  detail: string;
  receiptId?: string;
  schedule?: {
    startsAt: string;
    endsAt?: string;
    patientName: string;
    provider: string;
    reason?: string;
    pmsExternalId?: string;
  }[];
  /** The schedule's rows as the engine wrote them. */
  rawRows?: Record<string, unknown>[];
  /**
   * Each patient has a separate status, so one chart can be "failed" while others are "read". The
   * record is optional whatever the status says, so test for it before use.
   */
  charts?: {
    patientId: string;
    rows: Record<string, unknown>[];
    status: "read" | "failed" | "skipped";
    readAt: string;
    record?: RecordRead;
  }[];
}

/** The engine's words for how a run ended, and for what a step checked. A receipt keeps any other word too. */
export const RECEIPT_TERMINAL_OUTCOMES = [
  "success",
  "failure",
  "partial",
  "escalated",
  "cancelled",
  "unknown",
] as const;
/**
 * ReceiptStep types contract_kind as a plain string, so the compiler won't insist on these four
 * words, and a switch over them needs a default.
 */
export const CONTRACT_KINDS = ["precondition", "postcondition", "invariant", "sanity"] as const;

/** What is kept of one engine run. Observed values are stored as their lengths or their digests. */
export interface RunReceipt {
  id: string;
  job_id: string;
  pms_id: string;
  task_id: string;
  started_at: string;
  finished_at: string;
  steps: ReceiptStep[];
  /**
   * A plain string, so compare it with RECEIPT_TERMINAL_OUTCOMES before treating it as one of
   * those words.
   */
  terminal_outcome: string;
  escalated: boolean;
  redacted: boolean;
  redaction: "buckets" | "hmac" | "none";
  meta?: {
    started_at_source?: "epoch" | "tarnel_fallback";
    finished_at_source?: "epoch" | "tarnel_fallback";
    /**
     * Typed as true or absent, never false, so test whether it is set.
     */
    steps_truncated?: true;
  };
  screenshots?: string[];
  failure?: CuaFailure;
  lane?: CuaLane;
  skill_task_signature?: string | null;
  /**
   * Both the ledger and each count in it may be absent, which is not the same as zero. Adding an
   * absent count gives NaN unless a fallback is supplied.
   */
  ledger?: {
    changes_verified?: number;
    changes_pending?: number;
    changes_failed?: number;
    parked?: number;
    assumptions?: number;
    side_effects?: number;
    fell_short?: boolean;
  };
  pms_version?: string | null;
  engine?: "current";
}

export interface ReceiptStep {
  intent: string;
  action: string;
  contract_kind: string;
  /**
   * "unobservable" is neither a pass nor a failure. A test for anything other than "pass" would
   * count it among the failures.
   */
  contract_outcome: "pass" | "fail" | "unobservable";
  observed_meta?: { before_bucket?: string; after_bucket?: string; changed?: boolean };
  observed_before?: string;
  observed_after?: string;
}

/**
 * Uses camelCase where RunReceipt uses snake_case, so a receipt can't be passed off as a summary
 * and the fields must be mapped one by one. It holds stepCount in place of the steps, which keeps
 * the list answer small.
 */
export interface ReceiptSummary {
  id: string;
  taskId: string;
  pmsId: string;
  terminalOutcome: string;
  finishedAt: string;
  stepCount: number;
  escalated: boolean;
  failure?: CuaFailure;
  lane?: CuaLane;
  skillTaskSignature?: string | null;
}

/** Jobs that the agent does on screen, and what it keeps of them. */
export const runChannels = {
  RUN_CUA_POPULAR_TASK: request("tarnel:adapter:runCuaPopularTask", webApp)
    .takes(
      z.object({
        adapterId,
        taskId: z.enum(POPULAR_TASK_IDS),
        params: z.record(z.string(), z.unknown()).optional(),
        runId: z.string().min(1).max(128).optional(),
      }),
    )
    .gives<PopularTaskResult>(),
  ANSWER_POPULAR_TASK: request("tarnel:adapter:answerPopularTask", webApp)
    .takes(z.object({ runId: z.string().min(1).max(128), choice: z.string().min(1).max(500) }))
    .gives<boolean>(),
  RUN_SCOPED_SCREEN_TASK: request("tarnel:adapter:runScopedScreenTask", webApp)
    .takes(z.object({ adapterId, brief: routine }))
    .gives<ScopedScreenResult>(),
  EVENT_POPULAR_TASK_DELTA: event<PopularTaskDelta>()("tarnel:event:popularTaskDelta"),

  RECEIPTS_LIST: request("tarnel:agenda:receipts:list", webApp).gives<ReceiptSummary[]>(),
  RECEIPTS_GET: request("tarnel:agenda:receipts:get", webApp)
    .takes(z.object({ id: z.string().min(1).max(128) }))
    .gives<RunReceipt | null>(),
};
