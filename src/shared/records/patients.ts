export interface Patient {
  /** The PMS's own id as text; never empty. */
  externalId: string;
  firstName: string;
  lastName: string;
  middleName?: string;
  preferredName?: string;
  /** "YYYY-MM-DD" */
  dateOfBirth?: string;
  sex: "male" | "female" | "unknown";
  email?: string;
  phone?: string;
  status?: PatientStatus;
  source: { adapterId: string };
}

export type PatientStatus = "active" | "inactive" | "archived";

export interface PatientSummary {
  externalId: string;
  firstName: string;
  lastName: string;
  dateOfBirth?: string;
}

/** Where a patient overview came from. */
export const PATIENTS_SUMMARY_SURFACES = ["direct-db", "cua-cache", "unknown"] as const;

export interface PatientsSummary {
  surface: (typeof PATIENTS_SUMMARY_SURFACES)[number];
  totalCount: number | null;
  sample: OverviewPatient[];
  cached: boolean;
  coverage: "full-clinic" | "cached-subset";
  reason?: "cold-cache" | "adapter-no-overview";
  /** One sentence on what the answer leaves out. */
  partialNote: string;
  sampleLimit?: number;
}

/** The answer in place of an adapter that can give none. */
export function noPatientsSummary(partialNote: string): PatientsSummary {
  return {
    surface: "unknown",
    totalCount: null,
    sample: [],
    cached: false,
    coverage: "cached-subset",
    reason: "adapter-no-overview",
    partialNote,
  };
}

export interface OverviewPatient extends PatientSummary {
  status?: PatientStatus;
  lastVisitAt: string | null;
  firstFutureApptAt?: string | null;
}

export interface TendwellRiskRows {
  rows: TendwellRiskRow[];
  assessedAt: string;
  totalActivePatients: number;
  capped: boolean;
  recallDataAvailable: boolean;
  error?: string;
}

export interface TendwellRiskRow {
  patientExternalId: string;
  firstName: string;
  lastName: string;
  dateOfBirth: string | null;
  lastVisitAt: string | null;
  firstFutureApptAt: string | null;
  lastBrokenApptAt: string | null;
  lastActiveApptAt: string | null;
  recall: RecallSummary | null;
}

export interface RecallSummary {
  dueDate: string | null;
  intervalMonths: number | null;
  typeDescription: string | null;
  disabled: false;
}
