import { z } from "zod";
import type { AdapterDescriptor, ConnectionTestResult } from "../../records/adapter.ts";
import type { Patient, PatientSummary, PatientsSummary, TendwellRiskRows } from "../../records/patients.ts";
import type { DentalChartRead, IdentityEnrichResult, Note, RecordRead } from "../../records/record.ts";
import type {
  Appointment,
  AvailabilityResult,
  BookingResult,
  ImportAnnouncement,
  ScheduleRoster,
  UpdateAppointmentResult,
} from "../../records/schedule.ts";
import type { SyncManifest } from "../../records/syncManifest.ts";
import {
  adapterIdSchema,
  bookingRequestSchema,
  daySchema,
  notePayloadSchema,
  type OdontogramPushResult,
  odontogramPayloadSchema,
  type PushNoteResult,
  patientIdSchema,
} from "../../records/writes.ts";
import { event, request, webApp, webAppAndSettings } from "../channel.ts";

const adapterId = adapterIdSchema;
const oneAdapter = z.object({ adapterId });
const onePatient = z.object({ adapterId, patientId: patientIdSchema });
const credentials = z.record(z.string(), z.unknown());
const limit = z.int().min(1).max(100).optional();

const recordRead = onePatient.extend({
  attended: z.boolean().optional(),
  appointment: z
    .object({ date: daySchema.optional(), time: z.string().max(20).optional(), column: z.string().max(80).optional() })
    .optional(),
});

const availabilityRead = oneAdapter.extend({
  onDate: daySchema.optional(),
  daysAhead: z.int().min(0).max(35).optional(),
  durationMinutes: z.int().min(10).max(240).optional(),
});

/** Which practice software is in front of the person, if any. */
export type ActivePms =
  | { kind: "detected"; adapterId: string; displayName: string }
  | { kind: "none"; unsupported?: { candidates: UnsupportedPmsHint[] } };

/** A practice software that is there and that no adapter serves. */
export interface UnsupportedPmsHint {
  label: string;
  via: "process" | "browser-tab";
}

/** A failed walk through today's charts, as the web app hears of it. */
export interface AutomationErrorReport {
  source: string;
  headline: string;
  userDetail: string;
  technicalDetail: string;
  agenticLogPath?: string;
  timestamp: string;
}

export interface CapabilitiesChanged {
  adapterId: string;
  pmsId: string;
  taskId: string;
  at: string;
}

type PatientsImported = { adapterId: string; count: number } & Partial<ImportAnnouncement>;

export const adapterChannels = {
  LIST_ADAPTERS: request("tarnel:adapters:list", webApp).gives<AdapterDescriptor[]>(),
  GET_SYNC_MANIFEST: request("tarnel:adapter:getSyncManifest", webApp).takes(oneAdapter).gives<SyncManifest | null>(),
  DETECT_ACTIVE_PMS: request("tarnel:adapter:detectActive", webApp).gives<ActivePms>(),
  TEST_CONNECTION: request("tarnel:adapter:testConnection", webAppAndSettings)
    .takes(oneAdapter.extend({ creds: credentials }))
    .gives<ConnectionTestResult>(),
  CLEAR_ADAPTER_CACHE: request("tarnel:adapter:clearCache", webApp).takes(oneAdapter).gives<{ ok: true }>(),
  CLEAR_ALL_ADAPTER_CACHES: request("tarnel:adapter:clearAllCaches", webApp)
    .takes(z.object({ clinicId: z.string().nullish() }).optional())
    .gives<{ ok: boolean }>(),

  GET_PATIENT: request("tarnel:adapter:getPatient", webApp).takes(onePatient).gives<Patient | null>(),
  SEARCH_PATIENTS: request("tarnel:adapter:searchPatients", webApp)
    .takes(oneAdapter.extend({ query: z.string().max(255), limit }))
    .gives<PatientSummary[]>(),
  SEARCH_PATIENTS_EXT: request("tarnel:adapter:searchPatientsExt", webApp)
    .takes(oneAdapter.extend({ query: z.string().max(255), dob: daySchema.optional(), limit }))
    .gives<PatientSummary[]>(),
  LIST_PATIENTS: request("tarnel:adapter:listPatients", webApp).takes(oneAdapter).gives<Patient[]>(),
  GET_PATIENTS_SUMMARY: request("tarnel:adapter:getPatientsSummary", webApp)
    .takes(oneAdapter.extend({ sampleLimit: z.int().min(1).max(50).optional() }))
    .gives<PatientsSummary>(),
  GET_TENDWELL_RISK_ROWS: request("tarnel:adapter:getTendwellRiskRows", webApp)
    .takes(oneAdapter)
    .gives<TendwellRiskRows>(),
  IDENTITY_ENRICH: request("tarnel:adapter:identityEnrich", webApp)
    .takes(oneAdapter.extend({ names: z.array(z.string().min(1).max(255)).min(1).max(20) }))
    .gives<IdentityEnrichResult>(),

  LIST_ALL_NOTES: request("tarnel:adapter:listAllNotes", webApp).takes(oneAdapter).gives<Note[]>(),
  GET_PATIENT_CHART: request("tarnel:adapter:getPatientChart", webApp).takes(onePatient).gives<DentalChartRead>(),
  GET_PATIENT_RECORD: request("tarnel:adapter:getPatientRecord", webApp).takes(recordRead).gives<RecordRead>(),

  LIST_APPOINTMENTS_TODAY: request("tarnel:adapter:listAppointmentsToday", webApp)
    .takes(oneAdapter.extend({ providerExternalId: z.string().max(64).optional() }))
    .gives<Appointment[]>(),
  LIST_APPOINTMENTS_RANGE: request("tarnel:adapter:listAppointmentsRange", webApp)
    .takes(
      oneAdapter.extend({ fromDate: daySchema, toDate: daySchema, providerExternalId: z.string().max(64).optional() }),
    )
    .gives<Appointment[]>(),
  LIST_SCHEDULE_ROSTER: request("tarnel:adapter:listScheduleRoster", webApp).takes(oneAdapter).gives<ScheduleRoster>(),
  READ_AVAILABILITY: request("tarnel:adapter:readAvailability", webApp)
    .takes(availabilityRead)
    .gives<AvailabilityResult>(),

  PUSH_NOTE: request("tarnel:adapter:pushNote", webApp)
    .takes(onePatient.extend({ note: notePayloadSchema }))
    .gives<PushNoteResult>(),
  PUSH_ODONTOGRAM: request("tarnel:adapter:pushOdontogram", webApp)
    .takes(onePatient.extend({ odontogram: odontogramPayloadSchema }))
    .gives<OdontogramPushResult>(),
  BOOK_APPOINTMENT: request("tarnel:adapter:bookAppointment", webApp)
    .takes(bookingRequestSchema)
    .gives<BookingResult>(),
  UPDATE_APPOINTMENT: request("tarnel:adapter:updateAppointment", webApp)
    .takes(oneAdapter.extend({ externalId: z.string().min(1).max(64), newStartsAt: z.string().min(1).max(40) }))
    .gives<UpdateAppointmentResult>(),

  EVENT_PATIENTS_IMPORTED: event<PatientsImported>()("tarnel:event:patientsImported"),
  EVENT_CAPABILITIES_CHANGED: event<CapabilitiesChanged>()("tarnel:event:capabilitiesChanged"),
  EVENT_AUTOMATION_ERROR_REPORTED: event<AutomationErrorReport>()("tarnel:event:automationErrorReported"),
  EVENT_PMS_CHANGED: event<ActivePms>()("tarnel:event:pmsChanged"),
};
