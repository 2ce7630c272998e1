// What a sync of today's schedule leaves in an adapter's memory, and what the next one is given of it.

import type { Appointment } from "../../../shared/records/schedule.ts";
import type { PopularTaskResult } from "../../../shared/runs/popularTasks.ts";
import { log } from "../../base/log.ts";
import { freshAppointments, ROSTER_TTL_MS, type RosterCache } from "../../engine/rows/rosterCache.ts";
import { mapCalendarRowsToAppointments } from "../../engine/rows/schedule/calendarAppointments.ts";
import { paramStr, type TaskParams } from "../../tasks/popular/commandLine/params.ts";

/** A sync that names its day is not kept, even when that day is today. */
export function targetsToday({ date }: TaskParams): boolean {
  return (paramStr(date) ?? "today").toLowerCase() === "today";
}

/** Spares the engine looking up whom it has already found today. Only a sync's appointments have a patient's name. */
export function withKnownLinks(pmsId: string, params: TaskParams, roster: RosterCache | null): TaskParams {
  const knownLinks = (freshAppointments(roster, ROSTER_TTL_MS) ?? [])
    .filter(({ patientName, patientExternalId }) => patientName && patientExternalId)
    .map(({ startsAt, patientName, patientExternalId }) => ({
      appt_time: apptTimeLabel(startsAt),
      patient_name: patientName,
      pms_patient_id: patientExternalId,
    }));
  if (params.knownLinks !== undefined || knownLinks.length === 0) return params;
  log(pmsId, `sync-calendar riding ${knownLinks.length} known link(s) from the last today-sync cache`);
  return { ...params, knownLinks };
}

/** The day's new list; null where the old one stays. A sync that didn't get through never replaces a fuller list. */
export function appointmentsAfterSync(
  prior: Appointment[],
  { success, partial, cancelled, dateVerified, rows = [] }: PopularTaskResult,
  day: string,
): Appointment[] | null {
  if (dateVerified === false || (!success && rows.length === 0)) return null;
  const appointments = mapCalendarRowsToAppointments(rows, day);
  const isWhole = success && !partial && !cancelled;
  return isWhole || appointments.length >= prior.length ? appointments : null;
}

/** The patients stay as they are, and as old. */
export function rosterAfterSync(
  pmsId: string,
  prior: RosterCache | null,
  result: PopularTaskResult,
  day: string,
): RosterCache | null {
  const appointments = appointmentsAfterSync(freshAppointments(prior, ROSTER_TTL_MS) ?? [], result, day);
  if (!appointments) return prior;
  const linked = appointments.filter(({ patientExternalId }) => patientExternalId).length;
  log(pmsId, `sync-calendar cached ${appointments.length} appointments (${linked} identity-linked)`);
  return { patients: [], patientsAtMs: 0, ...prior, appointments, observedDate: day, fetchedAtMs: Date.now() };
}

/** "9:30 am", of the wall-clock time that a sync's appointment starts at. */
function apptTimeLabel(startsAt: string): string {
  const hour = Number(startsAt.slice(11, 13));
  return `${hour % 12 || 12}:${startsAt.slice(14, 16)} ${hour < 12 ? "am" : "pm"}`;
}
