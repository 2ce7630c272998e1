import type { EventChannel } from "../../../shared/channels/channel.ts";
import { IPC } from "../../../shared/channels/index.ts";
import { isJsonObject } from "../../../shared/json.ts";
import { getAdvisor } from "../../assistants/doctor/advisor/AIAdvisor.ts";
import { approveTool, setApprovalSink } from "../../assistants/doctor/tools/approval.ts";
import {
  dispatchDoctorAction,
  getCurrentDoctorState,
  startIntegrationDoctor,
} from "../../assistants/doctor/wizard/activeWizard.ts";
import { listSessions, loadSession } from "../../assistants/doctor/wizard/sessions.ts";
import { log } from "../../base/log.ts";
import { clearRuntimeOverrides } from "../../engine/process/overrides.ts";
import { sendTo } from "../../webApp/broadcast.ts";
import { liveWindows } from "../../webApp/windows.ts";
import { did, handle } from "../handle.ts";

/** The wizard that sets up the connection to the practice software, and the advisor that takes over when it fails. */
export function handleDoctorRequests(): void {
  const advisor = getAdvisor();
  setApprovalSink({ publish: (request) => tellEveryWindow(IPC.DOCTOR_ADVISOR_APPROVAL_REQUEST, request) });
  handle({
    DOCTOR_START: async () => {
      await startIntegrationDoctor({
        onState: (state) => tellEveryWindow(IPC.DOCTOR_STATE, state),
        onEscalation: (context) => advisor.primeWithContext(context),
      });
      return { ok: true } as const;
    },
    DOCTOR_ACTION: async (action) => did(await dispatchDoctorAction(action)),
    DOCTOR_GET_STATE: getCurrentDoctorState,
    DOCTOR_LIST_SESSIONS: listSessions,
    DOCTOR_LOAD_SESSION: (sent) =>
      isJsonObject(sent) && typeof sent.sessionId === "string" ? loadSession(sent.sessionId) : null,

    DOCTOR_ADVISOR_ASK: ({ message }) => advisor.ask(message),
    DOCTOR_ADVISOR_RESET: () => {
      advisor.resetConversation();
      return did(clearRuntimeOverrides());
    },
    DOCTOR_ADVISOR_GET_STATE: () => ({ conversation: advisor.getConversation(), stats: advisor.getStats() }),
    DOCTOR_ADVISOR_APPROVE: ({ id, approved }) => did(approveTool(id, approved)),
    DOCTOR_SEND_LEARNINGS: () => {
      const turns = advisor.getConversation().length;
      const cost = advisor.getStats().costUsd.toFixed(4);
      log("learnings", `technician requested send: ${turns} turns, cost so far $${cost}`);
      return { ok: true, queued: false } as const;
    },
  });
}

/** At once, also to a page that still loads: a state that came late would follow a newer one. */
function tellEveryWindow<P>(channel: EventChannel<string, P>, payload: NoInfer<P>): void {
  for (const window of liveWindows()) {
    try {
      sendTo(window, channel, payload);
    } catch {
      // Its page has gone. The others still hear.
    }
  }
}
