import { z } from "zod";
import { adapterIdSchema } from "../../records/writes.ts";
import type { PopularTaskResult } from "../../runs/popularTasks.ts";
import { event, request, webApp } from "../channel.ts";

type Ok = { ok: true };

const message = z.object({ message: z.string().min(1).max(4000) });
const approvalId = z.string().min(1).max(128);

export const doctorAction = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("start") }),
  z.object({ kind: z.literal("pickAdapter"), adapterId: adapterIdSchema }),
  z.object({ kind: z.literal("retryConnection") }),
  z.object({ kind: z.literal("retrySmokeTest") }),
  z.object({ kind: z.literal("skipSmokeTest") }),
  z.object({ kind: z.literal("cancel") }),
]);
export type DoctorAction = z.infer<typeof doctorAction>;

export interface AdapterTarget {
  adapterId: string;
  displayName: string;
}

export interface DetectionProbe extends AdapterTarget {
  detected: boolean;
  evidence: string;
}

export interface SmokeTestResult {
  ok: boolean;
  recordCount?: number;
  headline: string;
  detail?: string;
}

/** How far the set-up of the connection has come. */
export type DoctorState =
  | { kind: "idle" }
  | { kind: "detecting"; probes: DetectionProbe[] }
  | { kind: "identifying"; candidates: AdapterTarget[] }
  | ({ kind: "connecting"; testResult?: ConnectionOutcome } & AdapterTarget)
  | ({ kind: "smokeTesting"; result?: SmokeTestResult } & AdapterTarget)
  | {
      kind: "escalated";
      lastStep: "detecting" | "connecting" | "smokeTesting";
      headline: string;
      detail: string;
      nextSteps: string[];
    }
  | ({ kind: "success"; summary: string } & AdapterTarget);

export interface ConnectionOutcome {
  ok: boolean;
  headline: string;
  detail?: string;
  serverVersion?: string;
  latencyMs: number;
}

interface DoctorSession {
  sessionId: string;
  startedAt: string;
  finishedAt: string;
}
export type DoctorSessionRow = DoctorSession & { finalKind: DoctorState["kind"]; summary: string };
export type DoctorSessionRecord = DoctorSession & {
  finalState: DoctorState;
  transitions: DoctorState[];
  auditDir: null;
};

/** One answer in a chat with either assistant. */
export type AskReply =
  | {
      reply: string;
      costUsdThisTurn: number;
      sessionCostUsd: number;
      turnsUsed: number;
      /** What the clinician's assistant did for it. */
      steps?: AskStep[];
    }
  | { error: string; disabled?: true };

export interface AskStep {
  toolName: string;
  toolResultPeek: string;
  runId?: string;
}

export type UiTurn = Partial<AskStep> & { role: "user" | "assistant" | "tool"; content: string };

export interface AskStats {
  costUsd: number;
  turnsUsed: number;
  available: boolean;
}

export interface AskState {
  conversation: UiTurn[];
  stats: AskStats;
}

/** What a tool of an assistant wants to do, and waits for a yes. */
export interface ToolApproval {
  id: string;
  toolName: string;
  input: Record<string, unknown>;
  reason: string;
}

/** The assistant that sets up and repairs the connection to the practice software. */
export const doctorChannels = {
  DOCTOR_START: request("tarnel:doctor:start", webApp).gives<Ok>(),
  DOCTOR_ACTION: request("tarnel:doctor:action", webApp).takes(doctorAction).gives<Ok>(),
  DOCTOR_GET_STATE: request("tarnel:doctor:getState", webApp).gives<DoctorState | null>(),
  DOCTOR_LIST_SESSIONS: request("tarnel:doctor:listSessions", webApp).gives<DoctorSessionRow[]>(),
  DOCTOR_LOAD_SESSION: request("tarnel:doctor:loadSession", webApp)
    .takes(z.unknown())
    .gives<DoctorSessionRecord | null>(),
  DOCTOR_ADVISOR_ASK: request("tarnel:doctor:advisor:ask", webApp).takes(message).gives<AskReply>(),
  DOCTOR_ADVISOR_RESET: request("tarnel:doctor:advisor:reset", webApp).gives<Ok>(),
  DOCTOR_ADVISOR_GET_STATE: request("tarnel:doctor:advisor:getState", webApp).gives<AskState>(),
  DOCTOR_ADVISOR_APPROVE: request("tarnel:doctor:advisor:approve", webApp)
    .takes(z.object({ id: approvalId, approved: z.boolean() }))
    .gives<Ok>(),
  DOCTOR_SEND_LEARNINGS: request("tarnel:doctor:sendLearnings", webApp).gives<{ ok: true; queued: false }>(),
  DOCTOR_STATE: event<DoctorState>()("tarnel:doctor:state"),
  DOCTOR_ADVISOR_APPROVAL_REQUEST: event<ToolApproval>()("tarnel:doctor:advisor:approvalRequest"),
};

/** The card of a job on screen that the assistant is about to start. */
export interface RunStart {
  runId: string;
  toolName: "run_pms_task" | "run_pms_workflow";
  taskId: string;
  label: string;
  adapterId: string;
  pmsLabel: string;
  writes: boolean;
  params: Record<string, unknown>;
}

export type RunSummary = { runId: string } & Pick<
  PopularTaskResult,
  "success" | "detail" | "mode" | "rowCount" | "rows" | "refusal_code" | "receiptId" | "skill"
> & { partial?: true };

/** One live event of an answer that is being written. */
export type StreamDelta = { streamId: string } & (
  | { kind: "text"; text: string }
  /** The text so far only told what the assistant was about to do. */
  | { kind: "reset" }
  | ({ kind: "step"; run?: RunSummary } & AskStep)
  | { kind: "run"; run: RunStart }
);

export interface AskUserQuestion {
  id: string;
  question: string;
  options: string[];
}

/** A change to the practice software that a person approves. */
export type ChangeKind =
  | "booking"
  | "reschedule"
  | "note"
  | "chart_entry"
  | "break_or_delete"
  | "fee"
  | "message_to_patient"
  | "medical_alert"
  | "clinic_config"
  | "other";

const approvalScope = z.enum(["once", "task", "computer"]);
export type ApprovalScope = z.infer<typeof approvalScope>;

export interface ApprovalRow {
  label: string;
  value: string;
}

export interface ApprovalAsk extends ToolApproval {
  summary: string;
  kind: ChangeKind;
  rows: ApprovalRow[];
  stateLine: string;
  whyLine: string;
  allowScopes: ApprovalScope[];
  alwaysAsk: boolean;
  /** Staff make this change themselves. */
  handoff?: true;
  runId?: string;
  onScreen?: true;
}

export interface ApprovalDecision {
  approved: boolean;
  scope?: ApprovalScope;
  grantedBy?: string;
}

export interface ApprovedKind {
  kind: ChangeKind;
  grantedAt: string;
  grantedBy?: string;
}

/** The clinician's assistant, and the changes it was allowed to make. */
export const askAnythingChannels = {
  ASK_ANYTHING_ASK: request("tarnel:askAnything:ask", webApp)
    .takes(message.extend({ streamId: z.string().min(1).max(128).optional() }))
    .gives<AskReply>(),
  ASK_ANYTHING_RESET: request("tarnel:askAnything:reset", webApp).gives<Ok>(),
  ASK_ANYTHING_GET_STATE: request("tarnel:askAnything:getState", webApp).gives<AskState>(),
  ASK_ANYTHING_LOAD_CONVERSATION: request("tarnel:askAnything:loadConversation", webApp)
    .takes(
      z.object({
        turns: z
          .array(z.object({ role: z.enum(["user", "assistant"]), content: z.string().min(1).max(20_000) }))
          .max(200),
      }),
    )
    .gives<Ok>(),
  ASK_ANYTHING_ANSWER_QUESTION: request("tarnel:askAnything:answerQuestion", webApp)
    .takes(z.object({ id: z.string().min(1).max(64), choice: z.string().max(80).nullable() }))
    .gives<Ok>(),
  ASK_ANYTHING_APPROVE: request("tarnel:askAnything:approve", webApp)
    .takes(
      z.object({
        id: approvalId,
        approved: z.boolean(),
        scope: approvalScope.optional(),
        grantedBy: z.string().max(120).optional(),
      }),
    )
    .gives<Ok>(),
  ASK_ANYTHING_DELTA: event<StreamDelta>()("tarnel:askAnything:delta"),
  ASK_ANYTHING_QUESTION_REQUEST: event<AskUserQuestion>()("tarnel:askAnything:questionRequest"),
  ASK_ANYTHING_APPROVAL_REQUEST: event<ApprovalAsk>()("tarnel:askAnything:approvalRequest"),
  ASK_ANYTHING_APPROVAL_RESOLVED: event<{ id: string; approved: boolean; scope?: ApprovalScope }>()(
    "tarnel:askAnything:approvalResolved",
  ),

  GET_APPROVED_KINDS: request("tarnel:approvals:getKinds", webApp).gives<{ kinds: ApprovedKind[] }>(),
  REVOKE_APPROVED_KIND: request("tarnel:approvals:revokeKind", webApp)
    .takes(z.object({ kind: z.string().min(1).max(40) }))
    .gives<{ ok: boolean; kinds: ApprovedKind[] }>(),
};
