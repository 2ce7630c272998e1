/*
 * Defines the set-up of a connection as a state machine and the channels that drive and watch it.
 * The page sends start or an action and gets back only a plain ok; the state itself comes through
 * the DOCTOR_STATE event or a separate read, which may give null. Ended sessions are listed as
 * short rows and loaded one by one as full records. The advisor beside it asks for approval by
 * event, and the page answers with an id and a yes or no.
 */
import { z } from "zod";
import { adapterIdSchema } from "../../records/writes.ts";
import { event, request, webApp } from "../channel.ts";
import { type AskReply, type AskState, approvalId, message, type ToolApproval } from "../chat.ts";

type Ok = { ok: true };

/**
 * Only "pickAdapter" carries data. The other kinds drop extra keys, so an adapterId sent along
 * with "start" never reaches the handler.
 */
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

/**
 * Has an entry for an adapter that wasn't found too, so filter on detected before offering a
 * choice.
 */
export interface DetectionProbe extends AdapterTarget {
  detected: boolean;
  evidence: string;
}

export interface SmokeTestResult {
  /**
   * The outcome is decided here, not by recordCount, which may be absent. Zero is a count too, so
   * don't test it for truthiness.
   */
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
      /**
       * Leaves out "identifying", so code that copies the previous kind into this field must deal
       * with that case.
       */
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
  /**
   * Required even when ok is false, so a failed attempt must report a time as well.
   */
  latencyMs: number;
}

export interface DoctorSession {
  sessionId: string;
  startedAt: string;
  finishedAt: string;
}
/**
 * Holds just the kind of the last state, while DoctorSessionRecord holds that state whole, along
 * with the transitions. A new kind in DoctorState becomes valid here by itself.
 */
export type DoctorSessionRow = DoctorSession & { finalKind: DoctorState["kind"]; summary: string };
export type DoctorSessionRecord = DoctorSession & {
  finalState: DoctorState;
  transitions: DoctorState[];
  /**
   * The type admits nothing but null, so the key must be present and a path can't be stored in it.
   */
  auditDir: null;
};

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
