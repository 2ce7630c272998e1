// The clinician's assistant: its answer as it is written, its questions, and its cards.
import { CHANGE_KIND_LABELS } from "../../../../../../src/shared/approvals.ts";
import type { AskReply } from "../../../../../../src/shared/channels/chat.ts";
import type { ApprovalAsk, ApprovalDecision } from "../../../../../../src/shared/channels/clinic/askAnything.ts";
import type { Reply } from "../../../routes/model/reply.ts";
import type { Area } from "../../Area.ts";
import { ChatView } from "../../ChatView.ts";
import { askPractice, element, note, row, say, tarnel } from "../../parts.ts";
import { chosenSoftware } from "../../software.ts";
import { showGrantsAndTexts } from "./grants.ts";

/**
 * Joins the assistant to a ChatView and turns its requests into cards. The subscriptions are made
 * once and last as long as the page, unlike those in ask, which last for one question.
 */
export function chat(area: Area): void {
  const view: ChatView = new ChatView(area, {
    title: "Ask anything",
    samplesOf: "ask",
    ask: (message) => ask(view, message),
    reset: tarnel.askAnythingReset,
    getState: tarnel.askAnythingGetState,
  });

  tarnel.onAskAnythingQuestionRequest(({ id, question, options }) => {
    const answers = options.map((option) => [option, () => tarnel.askAnythingAnswerQuestion(id, option)]);
    view.addCard(question, [], {
      ...Object.fromEntries(answers),
      // Null tells the assistant that the question was passed over, while the other buttons send
      // back the option's own text.
      Skip: () => tarnel.askAnythingAnswerQuestion(id, null),
    });
  });
  tarnel.onAskAnythingApprovalRequest((approval) => showApproval(view, approval));
  // An approval's card carries the approval's id as its element id, so one that was settled by
  // other means can be found and taken away. If it is gone already, nothing happens.
  tarnel.onAskAnythingApprovalResolved(({ id }) => document.getElementById(id)?.remove());

  const troubleInNextReply = (label: string, ...replies: Reply[]) =>
    area.trouble(label, async () => {
      await askPractice("/practice/next-replies", replies);
      return "The next answer will go that way.";
    });
  troubleInNextReply("The answer breaks off", { says: "There are ten appointments to", breaksOff: true, pauseMs: 300 });
  troubleInNextReply("The sign-in is refused", { status: 401 }, { status: 401 });
}

/**
 * Sends one question and shows its answer as it grows. The deltas only feed the display; the reply
 * that counts is what askAnything returns.
 */
async function ask(view: ChatView, message: string): Promise<AskReply> {
  // Saved first, so that the question is asked with the software now chosen on the page.
  await tarnel.saveSettings({ preferredAdapter: chosenSoftware() });
  // Marks the deltas that belong to this question, so that two questions under way don't write
  // into each other's turns.
  const streamId = crypto.randomUUID();
  let written: HTMLElement | undefined;
  let runId = "";
  // Listening starts before the question is sent, so that its first deltas aren't missed.
  const listeners = [
    tarnel.onAskAnythingDelta((delta) => {
      if (delta.streamId !== streamId) return;
      if (delta.kind === "text") {
        // The turn is made at the first piece of text and then reused. A reset drops it, and text
        // that follows starts a new one.
        written ??= view.addTurn("assistant", "");
        written.append(delta.text);
      } else if (delta.kind === "reset") {
        written?.remove();
        written = undefined;
      } else if (delta.kind === "step") view.addTurn("tool", delta.toolResultPeek);
      else {
        // From here on, progress texts of the run with this id appear in the status line.
        runId = delta.run.runId;
        note(`On screen in ${delta.run.pmsLabel}: ${delta.run.label}`);
      }
    }),
    tarnel.onPopularTaskDelta((delta) => delta.runId === runId && "text" in delta && say(view.status, delta.text)),
  ];
  try {
    return await tarnel.askAnything(message, streamId);
  } finally {
    // Runs after a failure as well; listeners left behind would pile up with each question.
    for (const stopHearing of listeners) stopHearing();
    // Not awaited, so the reply isn't held up while the lists are fetched.
    void showGrantsAndTexts();
  }
}

function showApproval(view: ChatView, approval: ApprovalAsk): void {
  const { id, kind, summary, rows, stateLine, whyLine, allowScopes, handoff } = approval;
  // A handoff asks for no decision here, so it becomes a note and gets no card.
  if (handoff) {
    note(`For staff: ${summary}`);
    return;
  }
  const decide = (decision: ApprovalDecision) => () => tarnel.askAnythingApprove({ id, ...decision });
  const labels = {
    once: "Approve",
    task: "Approve for this task",
    computer: `Always for ${CHANGE_KIND_LABELS[kind]} on this computer`,
  };
  // Offers only the scopes that this approval allows: once and task give "Approve" and "Approve
  // for this task", and Decline is added after them.
  const yeses = allowScopes.map((scope) => [labels[scope], decide({ approved: true, scope, grantedBy: "Dr. Gagnon" })]);
  const content = [
    element("p", summary),
    element("table", ...rows.map(({ label, value }) => row(label, value))),
    element("p", `${stateLine} ${whyLine}`),
  ];
  const answers = { ...Object.fromEntries(yeses), Decline: decide({ approved: false }) };
  view.addCard("Approve this change?", content, answers).id = id;
}
