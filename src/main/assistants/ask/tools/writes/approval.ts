// What the write tools share: each looks its target up, shows a card, and writes only after a yes.
import { isDeepStrictEqual } from "node:util";
import type { Patient } from "../../../../../shared/records/patients.ts";
import { clip, withoutUnseen } from "../../../../../shared/text.ts";
import { adapterRegistry, openDental } from "../../../../adapters/registry.ts";
import { classifyChangeKind } from "../../../approvals/changeKinds.ts";
import type { ApprovalDraft } from "../../../approvals/createApprovalGate.ts";
import { requireAskAnythingApproval } from "../../../approvals/gate.ts";
import { filledRows } from "../../../approvals/workflowRows.ts";
import { DIRECT_OPEN_DENTAL, knowsAllPatients } from "../adapters.ts";
import type { AskToolContext } from "../tool.ts";

export const DECLINED = { applied: false, reason: "user declined" };

type Card = Pick<ApprovalDraft, "toolName" | "input" | "reason"> & {
  /** By their labels. */
  rows: Record<string, string | undefined>;
  /** All that people call the patient: a lasting grant is for whom they mean. */
  names?: string;
  /** Said in place of the write when the card's facts no longer hold. */
  ifChanged: string;
};

/** What `find` has found, once a person approves the card that shows it. Null after a no. */
export async function onceApproved<Found>(
  ctx: AskToolContext,
  find: () => Promise<Found>,
  cardFor: (found: Found) => Card,
): Promise<Found | null> {
  const found = await find();
  const { rows, names, ifChanged, ...card } = cardFor(found);
  const { toolName, reason } = card;
  const draft = { ...card, kind: classifyChangeKind({ toolName }), summary: clip(reason, 160), rows: filledRows(rows) };
  const change = { patient: names, needsWholeName: !knowsAllPatients(ctx.adapterId) };
  if (!(await requireAskAnythingApproval(draft, ctx, change))) return null;
  // The card may have waited for hours. Staff have worked on since, and the database may be another one.
  if (!isDeepStrictEqual(await find(), found)) throw new Error(`${ifChanged} Tell the user to ask again.`);
  ctx.voided.throwIfAborted();
  return found;
}

/** Fails a write that got no answer. "Not applied" could be untrue, and somebody would send it again. */
export function failUnsure(ctx: AskToolContext, what: string): never {
  ctx.onWrite();
  throw new Error(`${what} Do not send it again before somebody has checked.`);
}

/** The patient whom a write is for, how the card names them, and all that people call them. */
export async function patientToWriteFor(
  adapterId: string,
  id: string,
): Promise<Patient & { name: string; label: string; names: string }> {
  const patient = await adapterRegistry.get(adapterId).getPatient(id);
  if (!patient) throw new Error(`No patient with externalId=${id} on ${adapterId}`);
  if (adapterId === DIRECT_OPEN_DENTAL) await openDental.refuseMerged(patient.externalId);
  const name = withoutUnseen(`${patient.firstName} ${patient.lastName}`).trim();
  // On screen all of them must be said, and nobody says the preferred name beside the first.
  const names = knowsAllPatients(adapterId) ? `${name} ${patient.preferredName ?? ""}` : name;
  return { ...patient, name, label: `${name} · #${patient.externalId}`, names };
}
