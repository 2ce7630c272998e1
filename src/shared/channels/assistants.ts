import { z } from "zod";
import { adapterIdSchema } from "../writes.ts";
import { event, request, webApp } from "./channel.ts";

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

/** The assistant that sets up and repairs the connection to the practice software. */
export const doctorChannels = {
  DOCTOR_START: request("tarnel:doctor:start", webApp).gives<Ok>(),
  DOCTOR_ACTION: request("tarnel:doctor:action", webApp).takes(doctorAction).gives<Ok>(),
  DOCTOR_GET_STATE: request("tarnel:doctor:getState", webApp).gives<unknown>(),
  DOCTOR_LIST_SESSIONS: request("tarnel:doctor:listSessions", webApp).gives<unknown[]>(),
  DOCTOR_LOAD_SESSION: request("tarnel:doctor:loadSession", webApp).takes(z.unknown()).gives<unknown>(),
  DOCTOR_ADVISOR_ASK: request("tarnel:doctor:advisor:ask", webApp).takes(message).gives<unknown>(),
  DOCTOR_ADVISOR_RESET: request("tarnel:doctor:advisor:reset", webApp).gives<Ok>(),
  DOCTOR_ADVISOR_GET_STATE: request("tarnel:doctor:advisor:getState", webApp).gives<unknown>(),
  DOCTOR_ADVISOR_APPROVE: request("tarnel:doctor:advisor:approve", webApp)
    .takes(z.object({ id: approvalId, approved: z.boolean() }))
    .gives<Ok>(),
  DOCTOR_SEND_LEARNINGS: request("tarnel:doctor:sendLearnings", webApp).gives<{ ok: true; queued: true }>(),
  DOCTOR_STATE: event<unknown>()("tarnel:doctor:state"),
  DOCTOR_ADVISOR_APPROVAL_REQUEST: event<unknown>()("tarnel:doctor:advisor:approvalRequest"),
};

/** The clinician's assistant, and the changes it was allowed to make. */
export const askAnythingChannels = {
  ASK_ANYTHING_ASK: request("tarnel:askAnything:ask", webApp)
    .takes(message.extend({ streamId: z.string().min(1).max(128).optional() }))
    .gives<unknown>(),
  ASK_ANYTHING_RESET: request("tarnel:askAnything:reset", webApp).gives<Ok>(),
  ASK_ANYTHING_GET_STATE: request("tarnel:askAnything:getState", webApp).gives<unknown>(),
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
        scope: z.enum(["once", "task", "computer"]).optional(),
        grantedBy: z.string().max(120).optional(),
      }),
    )
    .gives<Ok>(),
  ASK_ANYTHING_DELTA: event<unknown>()("tarnel:askAnything:delta"),
  ASK_ANYTHING_QUESTION_REQUEST: event<unknown>()("tarnel:askAnything:questionRequest"),
  ASK_ANYTHING_APPROVAL_REQUEST: event<unknown>()("tarnel:askAnything:approvalRequest"),
  ASK_ANYTHING_APPROVAL_RESOLVED: event<unknown>()("tarnel:askAnything:approvalResolved"),

  GET_APPROVED_KINDS: request("tarnel:approvals:getKinds", webApp).gives<{ kinds: unknown[] }>(),
  REVOKE_APPROVED_KIND: request("tarnel:approvals:revokeKind", webApp)
    .takes(z.object({ kind: z.string().min(1).max(40) }))
    .gives<{ ok: boolean; kinds: unknown[] }>(),
};
