import { clamp } from "../../../shared/clamp.ts";
import type { Patient, PatientsSummary } from "../../../shared/records/patients.ts";
import type { Appointment } from "../../../shared/records/schedule.ts";
import { localDay } from "../../base/time/localDay.ts";
import type { ParsedSchedule } from "./schedule/scheduleSidecar.ts";

/** What an on-screen adapter remembers of today. Replaced whole, never changed in place. */
export interface RosterCache {
  patients: Patient[];
  appointments: Appointment[];
  /** The day that the engine saw on the schedule. */
  observedDate: string | null;
  /** When the appointments were last looked at. */
  fetchedAtMs: number;
  /** When the patients were read: a schedule sync brings appointments alone. 0 before the first walk. */
  patientsAtMs: number;
  /** The walk was stopped: there are more patients than these. */
  partial?: boolean;
}

/** How long an on-screen adapter answers from what it remembers. */
export const ROSTER_TTL_MS = 3_600_000;

const DEFAULT_SAMPLE = 10;
const MAX_SAMPLE = 25;

/** The remembered appointments while they are fresh. */
export function freshAppointments(cache: RosterCache | null, cacheTtlMs: number): Appointment[] | null {
  return cache && isFresh(cache.fetchedAtMs, cacheTtlMs) ? cache.appointments : null;
}

/** The remembered patients while they are fresh. */
export function freshPatients(cache: RosterCache | null, cacheTtlMs: number): Patient[] | null {
  return cache && isFresh(cache.patientsAtMs, cacheTtlMs) ? cache.patients : null;
}

export function findPatientInCache(cache: RosterCache | null, cacheTtlMs: number, externalId: string): Patient | null {
  return freshPatients(cache, cacheTtlMs)?.find((patient) => patient.externalId === externalId) ?? null;
}

/** An overview of the remembered patients, which says that they are not the whole clinic. */
export function summarizePatientsFromCache(
  cache: RosterCache | null,
  cacheTtlMs: number,
  sampleLimit?: number,
): PatientsSummary {
  const wanted = sampleLimit && sampleLimit > 0 ? Math.trunc(sampleLimit) : DEFAULT_SAMPLE;
  const limit = clamp(wanted, 1, MAX_SAMPLE);
  const patients = freshPatients(cache, cacheTtlMs);
  const summary = { surface: "cua-cache", totalCount: null, coverage: "cached-subset", sampleLimit: limit } as const;
  if (!patients) {
    return {
      ...summary,
      sample: [],
      cached: false,
      reason: "cold-cache",
      partialNote: "Patient roster isn't loaded yet — open Tarnel → Settings or use Import on the Patients page.",
    };
  }
  const day = cache?.observedDate ? ` (${cache.observedDate})` : "";
  return {
    ...summary,
    sample: patients.slice(0, limit).map(({ externalId, firstName, lastName, dateOfBirth, status }) => ({
      externalId,
      firstName,
      lastName,
      dateOfBirth,
      status,
      lastVisitAt: null,
    })),
    cached: true,
    partialNote: `From today's chart-walk roster${day} — not your full clinic.`,
  };
}

/** What to remember of a day that has no appointments. */
export function emptyDayRoster({ observedDate }: ParsedSchedule): RosterCache {
  const now = Date.now();
  return { patients: [], appointments: [], observedDate, fetchedAtMs: now, patientsAtMs: now };
}

interface WalkRead {
  patients: Patient[];
  schedule: ParsedSchedule;
  /** The walk ended before it was through: a person stopped it, or the agent gave up. */
  stopped: boolean;
}

/** What to remember after a walk. One that was stopped never takes the place of a fuller list that is still fresh. */
export function rosterAfterWalk(
  prior: RosterCache | null,
  { patients: read, schedule, stopped }: WalkRead,
  cacheTtlMs: number,
): RosterCache {
  const known = prior ?? { patients: [], patientsAtMs: 0, partial: false };
  const fresh = freshPatients(prior, cacheTtlMs) ?? [];
  const keepsKnown = read.length === 0 || (stopped && fresh.length > read.length);
  const { patients, patientsAtMs, partial } = keepsKnown
    ? known
    : { patients: read, patientsAtMs: Date.now(), partial: stopped };
  return {
    ...scheduleForCache(schedule, prior, cacheTtlMs, stopped),
    fetchedAtMs: Date.now(),
    patients,
    patientsAtMs,
    partial,
  };
}

/** The schedule to remember: a read that was refused, or stopped too early, leaves fresh earlier appointments in place. */
export function scheduleForCache(
  schedule: ParsedSchedule,
  prior: RosterCache | null,
  cacheTtlMs: number,
  stopped = false,
): Pick<RosterCache, "appointments" | "observedDate"> {
  const earlier = freshAppointments(prior, cacheTtlMs)?.length ?? 0;
  const keepsPrior = schedule.scheduleReadRefusal ? earlier > 0 : stopped && earlier > schedule.appointments.length;
  const { appointments, observedDate } = keepsPrior && prior ? prior : schedule;
  return { appointments, observedDate };
}

/** A clock that was set back makes no old list new, and at midnight today's list becomes yesterday's. */
function isFresh(readAtMs: number, cacheTtlMs: number): boolean {
  const ageMs = Date.now() - readAtMs;
  return ageMs >= 0 && ageMs < cacheTtlMs && localDay(readAtMs) === localDay();
}
