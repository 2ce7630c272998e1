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
  const days = (rows ?? [])
    .map(({ startsAt }) => Date.parse(startsAt))
    .filter(Number.isFinite)
    .map((ms) => localDay(ms));
  const ofAnotherDay = days.length > 0 && !days.includes(localDay(nowMs));
  if (!rows || ofAnotherDay) return { scheduledAppointmentNow: null };
  return {
    scheduledAppointmentNow: todaysSpans(rows, nowMs).some(
      ({ start, end }) => start <= nowMs + SCHEDULED_LOOKAHEAD_MS && end >= nowMs - SCHEDULED_LOOKBEHIND_MS,
    ),
  };
}

/** When today's visits begin and end. */
function todaysSpans(rows: ScheduleRow[], nowMs: number): { start: number; end: number }[] {
  return rows.flatMap(({ startsAt, endsAt = "", status = "" }) => {
    const start = Date.parse(startsAt);
    const end = Date.parse(endsAt);
    const isToday = Number.isFinite(start) && localDay(start) === localDay(nowMs);
    if (!isToday || NOT_A_VISIT.includes(status.toLowerCase())) return [];
    return { start, end: end >= start ? end : start + DEFAULT_APPOINTMENT_MS };
  });
}
