// Whether somebody is due about now. It asks the adapter for what that already holds, and starts nothing on screen.
import { adapterRegistry } from "../../adapters/registry.ts";
import { localDay } from "../../base/time/localDay.ts";

const SCHEDULED_LOOKAHEAD_MS = 1_800_000;
const SCHEDULED_LOOKBEHIND_MS = 600_000;
const DEFAULT_APPOINTMENT_MS = 3_600_000;
const NOT_A_VISIT = ["cancelled", "canceled", "no-show", "noshow", "broken", "deleted"];
/** The others answer from what they last read on screen, so their empty list says nothing. */
const LIVE_READ_ADAPTERS = ["open-dental"];

/** An appointment without its patient. */
export interface ScheduleRow {
  startsAt: string;
  endsAt?: string;
  status?: string;
}

export async function readTodaySchedule(adapterId: string | undefined): Promise<ScheduleRow[] | null> {
  if (!adapterId) return null;
  const appointments = await adapterRegistry.get(adapterId).listAppointmentsToday();
  if (appointments.length === 0 && !LIVE_READ_ADAPTERS.includes(adapterId)) return null;
  return appointments.map(({ startsAt, endsAt, status }) => ({ startsAt, endsAt, status }));
}

export function scheduleContext(
  rows: ScheduleRow[] | null,
  nowMs: number,
): { scheduledAppointmentNow: boolean | null } {
  const dated = (rows ?? []).map(spanOf).filter(({ start }) => !Number.isNaN(start));
  const today = dated.filter(({ start }) => localDay(start) === localDay(nowMs));
  const ofAnotherDay = dated.length > 0 && today.length === 0;
  if (!rows || ofAnotherDay) return { scheduledAppointmentNow: null };
  return {
    scheduledAppointmentNow: today.some(
      ({ start, end, isVisit }) =>
        isVisit && start <= nowMs + SCHEDULED_LOOKAHEAD_MS && end >= nowMs - SCHEDULED_LOOKBEHIND_MS,
    ),
  };
}

function spanOf({ startsAt, endsAt = "", status = "" }: ScheduleRow) {
  const start = Date.parse(startsAt);
  const end = Date.parse(endsAt);
  const isVisit = !NOT_A_VISIT.includes(status.toLowerCase());
  return { start, end: end >= start ? end : start + DEFAULT_APPOINTMENT_MS, isVisit };
}
