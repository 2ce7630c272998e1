// The technician's yes, without which the advisor changes nothing. Each one holds for one change.
import { randomInt } from "node:crypto";
import type { ToolApproval } from "../../../../shared/channels/chat.ts";
import type { ToolInput } from "../../chat/tools.ts";

export type DoctorApprovalRequest = ToolApproval;

const APPROVAL_TIMEOUT_MS = 10 * 60_000;

let approvalSink: { publish(request: DoctorApprovalRequest): void } | null = null;
const pending = new Map<string, (approved: boolean) => void>();

export function setApprovalSink(sink: typeof approvalSink): void {
  approvalSink = sink;
}

/** It counts as declined when nobody can be asked, nobody answers in time, or the chat is reset. */
export async function requireApproval(
  toolName: string,
  input: ToolInput,
  reason: string,
  voided: AbortSignal,
): Promise<boolean> {
  if (!approvalSink || voided.aborted) return false;
  const id = `appr-${Date.now()}-${randomInt(1_000_000)}`;
  const decline = () => approveTool(id, false);
  const timer = setTimeout(decline, APPROVAL_TIMEOUT_MS).unref();
  voided.addEventListener("abort", decline);
  try {
    const answer = new Promise<boolean>((settle) => pending.set(id, settle));
    approvalSink.publish({ id, toolName, input, reason });
    return (await answer) && !voided.aborted;
  } finally {
    pending.delete(id);
    clearTimeout(timer);
    voided.removeEventListener("abort", decline);
  }
}

/** The first answer holds; a later one, or one to nothing that waits, is ignored. */
export function approveTool(id: string, approved: boolean): void {
  pending.get(id)?.(approved);
}
