import type { PatientSummary } from "../../../../../shared/records/patients.ts";
import { clip, oneLine } from "../../../../../shared/text.ts";
import { adapterRegistry, openDental } from "../../../../adapters/registry.ts";
import { cuaWriteAdapterFor, DIRECT_OPEN_DENTAL } from "../adapters.ts";
import { EVERYBODY } from "../reads/patients.ts";
import { answered, optionalText, requiredText, type Tool } from "../tool.ts";
import { DECLINED, failUnsure, onceApproved, patientToWriteFor } from "./approval.ts";

export const runAppendClinicalNote: Tool = async (input, ctx) => {
  const id = requiredText(input, "patient_external_id");
  const body = requiredText(input, "body");
  if (body.length > 10_000) throw new Error("body exceeds 10,000 characters");
  const title = optionalText(input, "title");

  const find = () => patientByName(ctx.adapterId, id);
  const patient = await onceApproved(ctx, find, ({ name, names, label, dateOfBirth = "—", externalId }) => ({
    toolName: "append_clinical_note",
    input: { patient_external_id: id, body, title, patient_label: label },
    reason: `Append a chart note to ${name} (DOB ${dateOfBirth}, #${externalId}) — ${clip(body)}`,
    rows: { Patient: label, Title: title, Note: body },
    names,
    ifChanged: "The patient was changed while the user was asked. Nothing was noted.",
  }));
  if (!patient) return answered(DECLINED);

  const writer = cuaWriteAdapterFor(ctx.adapterId);
  if (!writer) throw new Error(`No on-screen agent lane for ${ctx.adapterId} — cannot write a note without one.`);
  const note = stripInternalNoteMarkers(title ? `${title}\n\n${body}` : body);
  ctx.onWrite();
  const run = await writer.runCuaPopularTask("write-note", {
    patient: patient.name,
    note,
    allowWrite: true,
    skills: true,
  });
  if (run.brokeOff) failUnsure(ctx, "The note may have been saved: look at the chart.");
  return answered({ applied: run.success, detail: run.detail });
};

/** A note finds its patient by name alone, so nobody else may have that name. */
async function patientByName(adapterId: string, id: string) {
  const patient = await patientToWriteFor(adapterId, id);
  const { name, names, label, dateOfBirth, externalId } = patient;
  if (await hasNamesake(adapterId, patient)) {
    throw new Error(
      `More than one patient is named ${name}, and a note finds its patient by name alone. Call run_pms_workflow with writes true instead, with the name and the birth date (DOB ${dateOfBirth ?? "not on file"}, #${externalId}) in goal.`,
    );
  }
  return { name, names, label, dateOfBirth, externalId };
}

/** As the software's own search sees it, which minds neither capitals nor accents. */
async function hasNamesake(adapterId: string, patient: PatientSummary): Promise<boolean> {
  const { compare } = new Intl.Collator("en", { sensitivity: "base" });
  const nameOf = ({ firstName, lastName }: PatientSummary) => oneLine(`${firstName} ${lastName}`);
  const query = oneLine(patient.lastName) || nameOf(patient);
  // A merged chart, which no search of ours finds, may still come up on screen.
  const others =
    adapterId === DIRECT_OPEN_DENTAL
      ? await openDental.listPatients()
      : await adapterRegistry.get(adapterId).searchPatients(query, EVERYBODY);
  return others.some(
    (other) => other.externalId !== patient.externalId && compare(nameOf(other), nameOf(patient)) === 0,
  );
}

function stripInternalNoteMarkers(text: string): string {
  return text
    .replaceAll("%%%", "")
    .replace(/\[corvane-id:[^\]]*\]( #[0-9a-f]{6})?/g, "")
    .replace(/[ \t]+$/gm, "")
    .trim();
}
