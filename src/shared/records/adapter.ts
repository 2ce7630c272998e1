import type { PopularTaskId, PopularTaskOptions, PopularTaskResult } from "../runs/popularTasks.ts";
import type { Patient, PatientSummary, PatientsSummary, TendwellRiskRows } from "./patients.ts";
import type { DentalChartRead, IdentityEnrichResult, Note, RecordRead } from "./record.ts";
import type {
  Appointment,
  AvailabilityResult,
  BookingResult,
  ImportAnnouncement,
  ScheduleRoster,
  UpdateAppointmentResult,
} from "./schedule.ts";
import type { SyncManifest } from "./syncManifest.ts";
import type { BookingRequest, NotePayload, OdontogramPayload, OdontogramPushResult, PushNoteResult } from "./writes.ts";

export interface AdapterDescriptor {
  id: string;
  displayName: string;
  vendor: string;
  capabilities: {
    canDetect: boolean;
    canReadPatients: boolean;
    canReadAppointments: boolean;
    canWriteNote: boolean;
    canWriteOdontogram: boolean;
    canSmartPaste: boolean;
    needsCredentials: boolean;
  };
  status: "detected" | "configured" | "needs-credentials";
  syncManifest?: SyncManifest;
}

export interface ConnectionTestResult {
  ok: boolean;
  latencyMs?: number;
  serverVersion?: string;
  error?: string;
}

export type Credentials = Record<string, unknown>;

/**
 * What every practice software looks like to the rest of the program. Optional operations are offered by being there;
 * a caller that finds one missing answers the operation's fixed default.
 */
export interface PMSAdapter {
  readonly descriptor: AdapterDescriptor;
  detect(): Promise<boolean>;
  connect(credentials: Credentials): Promise<void>;
  disconnect(): Promise<void>;
  testConnection(credentials: Credentials): Promise<ConnectionTestResult>;
  getPatient(externalId: string): Promise<Patient | null>;
  searchPatients(query: string, limit?: number): Promise<PatientSummary[]>;
  listAppointmentsToday(providerExternalId?: string): Promise<Appointment[]>;
  pushNote(patientExternalId: string, note: NotePayload): Promise<PushNoteResult>;

  /** It never really looks: every search is empty, and no patient is found. */
  readonly patientLookupUnavailable?: boolean;
  /** The skill library has changed: the descriptor is to say so at once. */
  refreshCapabilities?(): void;
  setPatientsImportedNotifier?(notify: (announcement: { count: number } & Partial<ImportAnnouncement>) => void): void;
  listPatients?(): Promise<Patient[]>;
  listAllNotes?(): Promise<Note[]>;
  clearCache?(): void | Promise<void>;
  getPatientsSummary?(options: { sampleLimit?: number }): Promise<PatientsSummary>;
  getTendwellRiskRows?(): Promise<TendwellRiskRows>;
  getPatientChart?(patientExternalId: string): Promise<DentalChartRead>;
  getPatientRecord?(patientExternalId: string, options?: RecordReadOptions): Promise<RecordRead>;
  identityEnrich?(names: string[]): Promise<IdentityEnrichResult>;
  searchPatientsExt?(query: string, options: { dob?: string; limit?: number }): Promise<PatientSummary[]>;
  getAppointment?(externalId: string): Promise<Appointment | null>;
  listAppointmentsRange?(range: AppointmentRange): Promise<Appointment[]>;
  listScheduleRoster?(): Promise<ScheduleRoster>;
  readAvailability?(options: AvailabilityOptions): Promise<AvailabilityResult>;
  bookAppointment?(request: Omit<BookingRequest, "adapterId" | "dob">): Promise<BookingResult>;
  pushOdontogram?(patientExternalId: string, payload: OdontogramPayload): Promise<OdontogramPushResult>;
  updateAppointment?(change: { externalId: string; newStartsAt: string }): Promise<UpdateAppointmentResult>;
  runCuaPopularTask?(
    taskId: PopularTaskId,
    params: Record<string, unknown>,
    runId?: string,
    options?: PopularTaskOptions,
  ): Promise<PopularTaskResult>;
}

export interface RecordReadOptions {
  attended?: true;
  appointment?: AppointmentBlock;
}

/** Where on the schedule a visit stands, from which the engine is to open the patient's record. */
export interface AppointmentBlock {
  date?: string;
  time?: string;
  column?: string;
}

export interface AppointmentRange {
  fromDate: string;
  toDate: string;
  providerExternalId?: string;
  patientExternalId?: string;
  /** The first so many. */
  limit?: number;
}

export interface AvailabilityOptions {
  onDate?: string;
  daysAhead?: number;
  durationMinutes?: number;
}
