import type { NotePayload, PushNoteResult } from "../../../../shared/records/writes.ts";
import { log, messageOf } from "../../../base/log.ts";
import { type Database, NoTurnError } from "../connection/database.ts";
import { BrokenOffError } from "../connection/exchange.ts";
import { findRecordOwner, type RecordOwner } from "../recordOwner.ts";
import { fileInCommlog } from "./commlog.ts";
import { writeGroupNote } from "./groupNote.ts";
import { type NoteToFile, noteToFile } from "./noteText.ts";
import { resolveVisitAppointment } from "./visitAppointment.ts";

/** Files a visit's note with its appointment where it can, and any other note in the communication log. */
export async function pushNote(
  database: Database,
  patientExternalId: string,
  note: NotePayload,
): Promise<PushNoteResult> {
  try {
    const owner = await findRecordOwner(database, patientExternalId);
    const written = noteToFile(note);
    const withVisit = note.lane === "chart" ? null : await fileWithVisit(database, owner, note, written);
    if (withVisit) return withVisit;
    const filed = await fileInCommlog(database, owner.patNum, written);
    return { ok: true, lane: "direct-db", placement: "commlog", ...filed };
  } catch (error) {
    const reason = messageOf(error);
    return { ok: false, error: error instanceof BrokenOffError ? `The note may have been saved. (${reason})` : reason };
  }
}

async function fileWithVisit(
  database: Database,
  owner: RecordOwner,
  note: NotePayload,
  written: NoteToFile,
): Promise<PushNoteResult | null> {
  const visit = await resolveVisitAppointment(database, owner.patNum, note).catch((error) => {
    // The visit may well be there, and hold the text that this one corrects.
    if (error instanceof BrokenOffError) throw error;
    log("od-note", `appointment resolution failed (${messageOf(error)}); filing in commlog`);
    return null;
  });
  if (!visit) return null;
  try {
    const { procNum, ...outcome } = await writeGroupNote(database, owner, visit, written);
    const placed = { placement: "appointment-note", appointmentExternalId: visit.AptNum } as const;
    return { ok: true, externalId: `grp_${procNum}`, lane: "direct-db", ...placed, ...outcome };
  } catch (error) {
    // The note may stand with the visit already, and must not stand in two places; nor may a correction go into the
    // log, with the wrong text left on the visit, only because another workstation was writing.
    if (error instanceof BrokenOffError || error instanceof NoTurnError) throw error;
    log("od-note", `group note failed (${messageOf(error) || "?"}); filing in commlog`);
    return null;
  }
}
