// The one gate that every change of the clinician's assistant waits at.
import type { ApprovalAsk, ApprovalDecision, ApprovedKind } from "../../../shared/channels/clinic/askAnything.ts";
import { getSettings, saveSettings } from "../../base/settings.ts";
import { type Change, isAskedFor } from "./changeKinds.ts";
import { type ApprovalDraft, createApprovalGate } from "./createApprovalGate.ts";

let approvalSink: { publish(ask: ApprovalAsk): void } | null = null;

const approvalGate = createApprovalGate({
  store: {
    load: () => getSettings().approvals?.kinds ?? {},
    save: (kinds) => saveSettings({ approvals: { ...getSettings().approvals, kinds } }),
  },
  publish: (ask) => approvalSink?.publish(ask),
});

export function setAskAnythingApprovalSink(sink: typeof approvalSink): void {
  approvalSink = sink;
}

/**
 * No, while nobody could be asked; and no for a question that was voided while its tool still looked things up, which
 * must neither bring a card into the next chat nor pass on a grant.
 */
export async function requireAskAnythingApproval(
  draft: ApprovalDraft,
  { voided, asked }: { voided: AbortSignal; asked: string[] },
  change: Change,
): Promise<boolean> {
  if (!approvalSink || voided.aborted) return false;
  return approvalGate.require(draft, isAskedFor(draft.kind, asked, change));
}

export function announceHandoff(draft: ApprovalDraft): void {
  approvalGate.announceHandoff(draft);
}

export function approveAskAnythingTool(id: string, decision: boolean | ApprovalDecision): boolean {
  return approvalGate.decide(id, typeof decision === "boolean" ? { approved: decision } : decision);
}

export function clearAskAnythingApprovals(): void {
  approvalGate.clear();
}

export function listApprovedKinds(): ApprovedKind[] {
  return approvalGate.grantedKinds();
}

export function revokeApprovedKind(kind: string): boolean {
  return approvalGate.revoke(kind);
}
