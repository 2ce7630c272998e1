// The technician's chat with the advisor, and the card on which a change is approved.
import type { ToolApproval } from "../../../../../../src/shared/channels/chat.ts";
import { isJsonObject } from "../../../../../../src/shared/json.ts";
import type { Area } from "../../Area.ts";
import { ChatView } from "../../ChatView.ts";
import { button, element, row, say, tarnel } from "../../parts.ts";

/**
 * Sets up the technician's chat on a ChatView, and redraws it when the wizard's state or a
 * proposal shows that the conversation has moved on.
 */
export function advisor(area: Area): void {
  const view = new ChatView(area, {
    title: "Advisor",
    samplesOf: "doctor",
    ask: tarnel.doctorAdvisorAsk,
    reset: tarnel.doctorAdvisorReset,
    getState: tarnel.doctorAdvisorGetState,
  });
  view.head.append(
    button("Send to engineering", view.status, async () => {
      const { queued } = await tarnel.doctorSendLearnings();
      say(view.status, queued ? "Sent." : "Nothing was sent: Tarnel has no way to engineering yet.");
    }),
  );
  // An escalation begins a new conversation.
  tarnel.onDoctorState(({ kind }) => kind === "escalated" && void view.refresh());
  // The refresh redraws the turns and leaves cards alone, so proposals that already wait for an
  // answer stay.
  tarnel.onDoctorAdvisorApprovalRequest(async (approval) => {
    // What led to the proposal belongs above its card.
    await view.refresh();
    showApproval(view, approval);
  });
}

function showApproval(view: ChatView, { id, toolName, input, reason }: ToolApproval): void {
  // Splits the input: the reason becomes the card's paragraph, the fix is unpacked below, the
  // signature is left out, and whatever remains gets a row of its own.
  const { reason: _, summary = toolName, fix, quirk_signature: _quirk, ...fields } = input;
  const patch = isJsonObject(fix) && isJsonObject(fix.patch) ? fix.patch : {};
  // For a summary "Wait longer" and a patch of delayMs 200, the rows are Change: Wait longer and
  // delayMs: 200. Where names clash, a field of the input wins over the patch.
  const rows = Object.entries({ Change: summary, ...patch, ...fields }).map(([name, value]) =>
    row(name, String(value)),
  );
  view.addCard("Apply this fix?", [element("p", reason), element("table", ...rows)], {
    Apply: () => tarnel.doctorAdvisorApprove(id, true),
    Decline: () => tarnel.doctorAdvisorApprove(id, false),
  });
}
