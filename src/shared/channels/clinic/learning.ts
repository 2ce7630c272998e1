import { z } from "zod";
import { adapterIdSchema } from "../../records/writes.ts";
import { FAILURE_CODES } from "../../runs/failure.ts";
import { event, id, request, upTo, webApp } from "../channel.ts";

const demoTask = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("catalog"),
    taskId: id(120).regex(/^[a-z0-9][a-z0-9._-]*$/i),
    displayName: id(160),
  }),
  z.object({
    kind: z.literal("custom"),
    displayName: id(160).regex(/^\s*(?!-|\s)/, 'displayName must not begin with "-"'),
  }),
]);

export const demoStart = z.object({
  adapterId: adapterIdSchema,
  task: demoTask,
  repair: z.strictObject({ step: z.int().min(1).max(999), code: z.enum(FAILURE_CODES).optional() }).optional(),
});
export type DemoStartRequest = z.infer<typeof demoStart>;

export const demoStop = z.object({
  demoId: id(80).regex(/^[A-Za-z0-9][A-Za-z0-9._-]*$/, "demoId must be a slug"),
  decision: z.enum(["finish", "save", "discard"]),
});
export type DemoStopRequest = z.infer<typeof demoStop>;

const clockMs = z.int().min(0);

/** One thing seen or heard while a person shows how a job is done. */
export const demoFeedEventSchema = z.strictObject({
  demoId: id(128),
  seq: z.int().min(0),
  atMs: clockMs,
  kind: z.enum(["input", "transcript"]),
  input: z
    .strictObject({
      kind: z.enum(["click", "double_click", "type_summary", "key", "window"]),
      appLabel: upTo(48).optional(),
      controlType: upTo(48).optional(),
      key: upTo(24).optional(),
      typeSummary: z.strictObject({ length: z.int().min(0), kind: upTo(24) }).optional(),
    })
    .optional(),
  transcript: z
    .strictObject({ text: upTo(400), isFinal: z.boolean(), startMs: z.number().min(0).optional() })
    .optional(),
});
export type DemoFeedEvent = z.infer<typeof demoFeedEventSchema>;

/** What the engine says of one demonstration that it has turned into a skill. */
export interface DemoCompileSummary {
  task_signature: string;
  skill_version: number;
  steps: number;
  intents: string[];
  deleted_session: boolean;
  repaired?: boolean;
  base_version?: number;
  version?: number;
  trust?: string;
}

export interface DemoRepaired {
  repaired?: boolean;
  baseVersion?: number;
  version?: number;
}

export interface DemoPreview extends DemoRepaired {
  demoId: string;
  taskName: string;
  stepCount: number;
  intents: string[];
}

export type DemoStartResult =
  | { ok: true; demoId: string }
  /** `badMoment`: nothing is amiss, and `error` tells the person what stands in the way just now. */
  | { ok: false; error: string; consentRequired?: true; badMoment?: true };

export type DemoStopResult =
  | ({ ok: true; demoId: string; preview: DemoPreview; saved: DemoCompileSummary } & DemoRepaired)
  | { ok: true; demoId: string; saved: DemoCompileSummary }
  | { ok: true; demoId: string; discarded: true }
  | { ok: false; demoId: string; error: string };

/** The demonstration that is going on, if any. */
export interface DemoStatus {
  active: boolean;
  demoId: string | null;
  state: "recording" | "processing" | null;
  task: DemoStartRequest["task"] | null;
  startedAtMs: number | null;
  eventCount: number;
  micLevel: number | null;
  preview: null;
  error: null;
  recentFeed?: DemoFeedEvent[];
}

export interface DemoStateEvent {
  demoId: string;
  state: "recording" | "processing" | "done" | "failed";
  taskName: string;
  eventCount: number;
  micLevel: number | null;
  startedAtMs: number;
  result?: DemoPreview;
  saved?: DemoCompileSummary;
  error?: string;
}

export interface ShadowRecorderStatus {
  running: boolean;
  sinceTs: number | null;
  events: number;
  sessionFile: string | null;
  suspended: boolean;
  lastHeartbeatTs: number | null;
  lastError: string | null;
  restartsThisHour: number;
  downReason: string | null;
}

export interface ShadowConsentRecord {
  active: boolean;
  clinic_id?: string;
  granted_by?: string;
  granted_at?: string;
  doc_version?: string;
  retention_days?: number;
  capture_screens?: boolean;
}

export interface ShadowStatus {
  enabled: boolean;
  recorder: ShadowRecorderStatus;
  /** What the engine itself has stored. */
  cli: {
    ok: boolean;
    consent: ShadowConsentRecord | null;
    sessions: { count: number; total_events: number };
    proposals: { proposed: number; approved: number; dismissed: number; already_owned: number };
  } | null;
  cliError: string | null;
  lastMineAt: string | null;
  lastMine: ShadowMineSummary | null;
}

export type ShadowConsentResult = { recorder: ShadowRecorderStatus } & (
  | { ok: true; enabled: boolean; consent: ShadowConsentRecord | null; purgedSessions?: number }
  | { ok: false; enabled: false; error: string }
);

/** One search of the recordings for jobs that come back. */
export interface ShadowMineSummary {
  ok: boolean;
  sessions_mined?: number;
  sessions_skipped?: number;
  trajectories?: number;
  proposals_created?: number;
  proposals_updated?: number;
  retention_deleted?: number;
  error?: string;
}

/** A job that people were seen to do again and again. */
export interface ShadowProposal {
  proposal_id: string;
  pms_id: string;
  app_label: string;
  matched_task_id: string | null;
  task_name: string | null;
  n_demonstrations: number;
  first_seen: number;
  last_seen: number;
  avg_steps: number;
  median_duration_s: number;
  confidence: number;
  status: "proposed" | "approved" | "dismissed" | "already_owned" | "accumulating";
  created_at: string;
  updated_at: string;
  title?: string;
  steps_preview?: string[];
}

export type ShadowProposalActResult = { proposal_id: string } & (
  | { ok: true; status: string; draft_saved?: boolean; pms_id?: string; task_id?: string; verify?: "on_next_run" }
  | { ok: false; error: string }
);

export interface ShadowProposalsNotice {
  pending: number;
  fresh: Pick<
    ShadowProposal,
    "proposal_id" | "task_name" | "app_label" | "n_demonstrations" | "title" | "steps_preview"
  >[];
}

/** What the program learns by watching, and what a person teaches it. */
export const learningChannels = {
  SHADOW_STATUS: request("tarnel:shadow:status", webApp).gives<ShadowStatus>(),
  SHADOW_SET_CONSENT: request("tarnel:shadow:setConsent", webApp)
    .takes(
      z.object({
        accepted: z.boolean(),
        clinicId: upTo(120),
        grantedBy: upTo(120),
        retentionDays: z.int().min(1).max(365).optional(),
      }),
    )
    .gives<ShadowConsentResult>(),
  SHADOW_LIST_PROPOSALS: request("tarnel:shadow:proposals", webApp).gives<{
    ok: boolean;
    proposals: ShadowProposal[];
    error?: string;
  }>(),
  SHADOW_ACT_PROPOSAL: request("tarnel:shadow:actProposal", webApp)
    .takes(z.object({ proposalId: id(128), action: z.enum(["approve", "dismiss"]) }))
    .gives<ShadowProposalActResult>(),
  SHADOW_MINE_NOW: request("tarnel:shadow:mineNow", webApp).gives<ShadowMineSummary>(),
  EVENT_SHADOW_PROPOSALS: event<ShadowProposalsNotice>()("tarnel:event:shadowProposals"),

  DEMO_START: request("tarnel:demo:start", webApp).takes(demoStart).gives<DemoStartResult>(),
  DEMO_STOP: request("tarnel:demo:stop", webApp).takes(demoStop).gives<DemoStopResult>(),
  DEMO_STATUS: request("tarnel:demo:status", webApp).gives<DemoStatus>(),
  EVENT_DEMO_STATE: event<DemoStateEvent>()("tarnel:event:demoState"),
  EVENT_DEMO_FEED: event<DemoFeedEvent>()("tarnel:event:demoFeed"),
};
