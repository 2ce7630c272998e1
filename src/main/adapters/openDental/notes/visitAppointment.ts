import type { NotePayload } from "../../../../shared/records/writes.ts";
import { COMPLETE, SCHEDULED } from "../aptStatus.ts";
import type { Statements } from "../connection/database.ts";
import { pickVisitAppointment, toLocalYmd } from "../encounter.ts";
import { fromWallClock, rowOfId } from "../values.ts";

export interface VisitAppointment {
  AptNum: string;
  /** "0" when the appointment has no provider. */
  ProvNum: string;
  /** An older Open Dental knows no clinics. */
  ClinicNum?: string;
}

type Visit = Pick<NotePayload, "encounterDate" | "appointmentExternalId" | "encounterStartsAt">;

/** The appointment that a visit belongs to: the one it names if that is the patient's, else the day's that fits best. */
export async function resolveVisitAppointment(
  statements: Statements,
  patNum: string,
  { encounterDate, appointmentExternalId = "", encounterStartsAt }: Visit,
): Promise<VisitAppointment | null> {
  const appointments = (condition: string, value: string) =>
    statements.rows<VisitAppointment & { AptDateTime: string }>(
      `SELECT * FROM appointment WHERE PatNum = ? AND ${condition}`,
      [patNum, value],
    );
  const named = rowOfId(appointmentExternalId.replace(/^apt_/, ""));
  const [appointment] = named ? await appointments("AptNum = ?", named) : [];
  if (appointment) return appointment;
  const ofTheDay = await appointments(
    `DATE(AptDateTime) = ? AND AptStatus IN (${SCHEDULED}, ${COMPLETE}) ORDER BY AptDateTime`,
    toLocalYmd(encounterDate),
  );
  const timed = ofTheDay.flatMap((visit) => {
    const aptDateTime = fromWallClock(visit.AptDateTime);
    return aptDateTime ? [{ ...visit, aptDateTime }] : [];
  });
  return pickVisitAppointment(timed, encounterStartsAt);
}
