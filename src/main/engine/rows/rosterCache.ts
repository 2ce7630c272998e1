import type { Patient, PatientsSummary } from "../../../shared/patients.ts";
import type { Appointment } from "../../../shared/schedule.ts";
import type { ParsedSchedule } from "./scheduleSidecar.ts";

/** What an on-screen adapter remembers of today. Replaced whole, never changed in place. */
export interface RosterCache {
  patients: Patient[];
  appointments: Appointment[];
  /** The day that the engine saw on the schedule. */
  observedDate: string | null;
  /** When the appointments were read. */
  fetchedAtMs: number;
  /** When the patients were read: a schedule sync brings appointments alone. 0 before the first walk. */
  patientsAtMs: number;
}

const DEFAULT_SAMPLE = 10;
const MAX_SAMPLE = 25;

/** The remembered appointments while they are fresh. */
export function freshAppointments(cache: RosterCache | null, cacheTtlMs: number): Appointment[] | null {
  return cache && Date.now() - cache.fetchedAtMs < cacheTtlMs ? cache.appointments : null;
}

/** The remembered patients while they are fresh. */
export function freshPatients(cache: RosterCache | null, cacheTtlMs: number): Patient[] | null {
  return cache && Date.now() - cache.patientsAtMs < cacheTtlMs ? cache.patients : null;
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
  const limit = Math.min(Math.max(wanted, 1), MAX_SAMPLE);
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

/** The schedule to remember: a refused read leaves fresh earlier appointments in place. */
export function scheduleForCache(
  schedule: ParsedSchedule,
  prior: RosterCache | null,
  cacheTtlMs: number,
): Pick<RosterCache, "appointments" | "observedDate"> {
  const keepsPrior = schedule.scheduleReadRefusal && freshAppointments(prior, cacheTtlMs)?.length;
  const { appointments, observedDate } = keepsPrior && prior ? prior : schedule;
  return { appointments, observedDate };
}
