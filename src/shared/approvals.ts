// The kinds of change that a person approves, and how a card speaks of them.
import type { ApprovalScope, ChangeKind } from "./channels/clinic/askAnything.ts";

export const APPROVAL_STATE_LINE = "Nothing has been changed yet.";

export const CHANGE_KIND_WHY: Record<ChangeKind, string> = {
  booking: "Booking a visit changes the schedule.",
  reschedule: "Moving a visit changes the schedule.",
  note: "This adds to the patient's record.",
  chart_entry: "This adds to the patient's chart.",
  break_or_delete: "Cancelling or deleting a visit is always confirmed.",
  fee: "Charges and payments are always confirmed.",
  message_to_patient: "Anything sent to a patient is always confirmed.",
  medical_alert: "Medical and alert information is always confirmed.",
  clinic_config: "Clinic configuration is changed by staff, not by the assistant.",
  other: "This changes your practice software.",
};

export const CHANGE_KINDS = Object.keys(CHANGE_KIND_WHY) as ChangeKind[];

/** The changes that may be allowed for longer than once. */
export const CHANGE_KIND_LABELS: Partial<Record<ChangeKind, string>> = {
  booking: "booking visits",
  reschedule: "moving visits",
  note: "adding notes",
  chart_entry: "chart entries",
};

const ALWAYS_ASK_KINDS: ChangeKind[] = [
  "break_or_delete",
  "fee",
  "message_to_patient",
  "medical_alert",
  "clinic_config",
];

export function isChangeKind(value: unknown): value is ChangeKind {
  return CHANGE_KINDS.includes(value as ChangeKind);
}

export function isAlwaysAskKind(kind: ChangeKind): boolean {
  return ALWAYS_ASK_KINDS.includes(kind);
}

export function allowScopesFor(kind: ChangeKind): ApprovalScope[] {
  return isAlwaysAskKind(kind) || kind === "other" ? ["once"] : ["once", "task", "computer"];
}
