import type { SentOn } from "../shared/channels/index.ts";
import type { DoctorAction } from "../shared/channels/upkeep/doctor.ts";
import { ask, hear } from "./wire.ts";

type Turns = SentOn<"tarnel:askAnything:loadConversation">["turns"];

export const assistants = {
  doctorStart: () => ask("tarnel:doctor:start"),
  doctorAction: (action: DoctorAction) => ask("tarnel:doctor:action", action),
  doctorGetState: () => ask("tarnel:doctor:getState"),
  onDoctorState: hear("tarnel:doctor:state"),
  doctorListSessions: () => ask("tarnel:doctor:listSessions"),
  doctorLoadSession: (sessionId: string) => ask("tarnel:doctor:loadSession", { sessionId }),
  doctorAdvisorAsk: (message: string) => ask("tarnel:doctor:advisor:ask", { message }),
  doctorAdvisorReset: () => ask("tarnel:doctor:advisor:reset"),
  doctorAdvisorGetState: () => ask("tarnel:doctor:advisor:getState"),
  doctorAdvisorApprove: (id: string, approved: boolean) => ask("tarnel:doctor:advisor:approve", { id, approved }),
  onDoctorAdvisorApprovalRequest: hear("tarnel:doctor:advisor:approvalRequest"),
  doctorSendLearnings: () => ask("tarnel:doctor:sendLearnings"),

  askAnything: (message: string, streamId?: string) => ask("tarnel:askAnything:ask", { message, streamId }),
  askAnythingReset: () => ask("tarnel:askAnything:reset"),
  askAnythingGetState: () => ask("tarnel:askAnything:getState"),
  askAnythingLoadConversation: (turns: Turns) => ask("tarnel:askAnything:loadConversation", { turns }),
  askAnythingAnswerQuestion: (id: string, choice: string | null) =>
    ask("tarnel:askAnything:answerQuestion", { id, choice }),
  askAnythingApprove: (decision: SentOn<"tarnel:askAnything:approve">) => ask("tarnel:askAnything:approve", decision),
  onAskAnythingDelta: hear("tarnel:askAnything:delta"),
  onAskAnythingQuestionRequest: hear("tarnel:askAnything:questionRequest"),
  onAskAnythingApprovalRequest: hear("tarnel:askAnything:approvalRequest"),
  onAskAnythingApprovalResolved: hear("tarnel:askAnything:approvalResolved"),
  getApprovedKinds: () => ask("tarnel:approvals:getKinds"),
  revokeApprovedKind: (kind: string) => ask("tarnel:approvals:revokeKind", { kind }),
};
