import type { NotePayload } from "../../../../shared/records/writes.ts";
import { localDay } from "../../../base/time/localDay.ts";
import type { Statements } from "../connection/database.ts";
import { encounterDateTime, pickVisitAppointment } from "../encounter.ts";
import { fromWallClock, rowOfId } from "../values.ts";

export interface VisitAppointment {
  aptNum: string;
  /** "0" when the appointment has no provider. */
  provNum: string;
}

type Visit = Pick<NotePayload, "encounterDate" | "appointmentExternalId" | "encounterStartsAt">;

/** The appointment that a visit belongs to: the one it names if that is the patient's, else the day's that fits best. */
export async function resolveVisitAppointment(
  statements: Statements,
  patNum: string,
  { encounterDate, appointmentExternalId = "", encounterStartsAt }: Visit,
): Promise<VisitAppointment | null> {
  const appointments = (condition: string, value: string) =>
    statements.rows<VisitAppointment & { startsAt: string }>(
      `SELECT AptNum AS aptNum, AptDateTime AS startsAt, ProvNum AS provNum FROM appointment
       WHERE PatNum = ? AND ${condition}`,
      [patNum, value],
    );
  const named = rowOfId(appointmentExternalId.replace(/^apt_/, ""));
  const [appointment] = named ? await appointments("AptNum = ?", named) : [];
  if (appointment) return appointment;
  const day = localDay(encounterDateTime(encounterDate, encounterStartsAt).getTime());
  const ofTheDay = await appointments("DATE(AptDateTime) = ? AND AptStatus IN (1, 2) ORDER BY AptDateTime", day);
  const timed = ofTheDay.flatMap((visit) => {
    const aptDateTime = fromWallClock(visit.startsAt);
    return aptDateTime ? [{ ...visit, aptDateTime }] : [];
  });
  return pickVisitAppointment(timed, encounterStartsAt);
}
