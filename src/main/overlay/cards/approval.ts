// "Approve this change?": what the assistant wants to change in the practice software, asked where the person works.

import { APPROVAL_STATE_LINE, CHANGE_KIND_LABELS } from "../../../shared/approvals.ts";
import type { ApprovalAsk, ApprovalDecision, ChangeKind } from "../../../shared/channels/clinic/askAnything.ts";
import type { QuestionState } from "../../../shared/chrome/overlayState.ts";
import { despite } from "../../base/despite.ts";
import { isAutomationOverlayActive, overlayOwnerKind } from "../current.ts";
import { liveCallHoldsScreen } from "../side/liveCall.ts";
import { openQuestionCard, type QuestionCard } from "./questionCard.ts";

const APPROVE_ONCE = "Approve";
const APPROVE_TASK = "Approve for this task";
const DECLINE = "Decline";
const APPROVAL_HUD_MAX_MS = 600_000;

const NOUNS: Partial<Record<ChangeKind, string>> = {
  booking: "Book a visit",
  reschedule: "Move a visit",
  note: "Add a note",
  chart_entry: "Chart entry",
  break_or_delete: "Cancel or delete a visit",
  fee: "Charge or payment",
  message_to_patient: "Message to a patient",
  medical_alert: "Medical or alert information",
  clinic_config: "Clinic configuration",
};

/** What the card reads of a request. */
type Ask = Pick<ApprovalAsk, "id" | "kind"> &
  Partial<Pick<ApprovalAsk, "rows" | "stateLine" | "whyLine" | "allowScopes" | "handoff">>;

let current: { id: string; card: QuestionCard } | null = null;

/**
 * Shows the request in place of an earlier one; false leaves it to the windows. `onDecide` hears a person's decision and
 * nothing else: no time-out, and no card that had to give way.
 */
export function presentApprovalOnScreen(ask: Ask, onDecide: (id: string, decision: ApprovalDecision) => void): boolean {
  // A run's line on the call's card has no buttons.
  if (ask.handoff || liveCallHoldsScreen()) return false;
  if (current) dismissApprovalOnScreen(current.id);
  else if (isAutomationOverlayActive() && overlayOwnerKind() !== "recording") return false;

  const { decode } = approvalAnswers(ask);
  const card = openQuestionCard({
    look: { cursorRing: false, agentChrome: true },
    question: approvalHudState(ask),
    closesAtMs: Date.now() + APPROVAL_HUD_MAX_MS,
    // What another page answers is meant for a run's question, whatever its words.
    answerFor: (label, pressedOnOverlay) => (pressedOnOverlay ? (decode(label) ?? "undecided") : null),
    onEnd(end) {
      current = null;
      despite("overlay", "the approval's handler threw", () => {
        if (typeof end === "object") onDecide(ask.id, end);
      });
    },
  });
  current = card && { id: ask.id, card };
  return card !== null;
}

/** Takes the card down if it shows that request. */
export function dismissApprovalOnScreen(id: string): void {
  if (current?.id !== id) return;
  current.card.close();
  current = null;
}

export function approvalOnScreen(): string | null {
  return current?.id ?? null;
}

export function approvalHudState(ask: Ask): QuestionState {
  const noun = NOUNS[ask.kind];
  const lines = [ask.stateLine || APPROVAL_STATE_LINE, ask.whyLine];
  return {
    kind: "question",
    headline: "Approve this change?",
    question: "",
    options: approvalAnswers(ask).labels,
    rows: [...(noun ? [{ label: "What", value: noun }] : []), ...(ask.rows ?? [])],
    consequence: lines.filter((line) => line?.trim()).join(" "),
    hint: "",
    noCancel: true,
  };
}

/** The card's buttons, and what each decides. A label that was not offered decides nothing. */
export function approvalAnswers({ kind, allowScopes }: Ask) {
  const always = alwaysLabel(kind);
  const decisions = new Map<string, ApprovalDecision>([[APPROVE_ONCE, { approved: true, scope: "once" }]]);
  if (allowScopes?.includes("task")) decisions.set(APPROVE_TASK, { approved: true, scope: "task" });
  if (always && allowScopes?.includes("computer")) decisions.set(always, { approved: true, scope: "computer" });
  decisions.set(DECLINE, { approved: false });
  return { labels: [...decisions.keys()], decode: (label: string) => decisions.get(label) ?? null };
}

export function alwaysLabel(kind: ChangeKind): string | null {
  const label = CHANGE_KIND_LABELS[kind];
  return label ? `Always for ${label} on this computer` : null;
}
