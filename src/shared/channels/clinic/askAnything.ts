import { z } from "zod";
import type { PopularTaskResult } from "../../runs/popularTasks.ts";
import { event, request, webApp } from "../channel.ts";
import { type AskReply, type AskState, type AskStep, approvalId, message, type ToolApproval } from "../chat.ts";

type Ok = { ok: true };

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
