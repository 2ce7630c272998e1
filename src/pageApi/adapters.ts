import type { SentOn } from "../shared/channels/index.ts";
import type { AdapterId, NotePayload, OdontogramPayload } from "../shared/records/writes.ts";
import { ask, hear } from "./wire.ts";

type Without<T, K extends PropertyKey> = Omit<T, K>;
type RecordOptions = Without<SentOn<"tarnel:adapter:getPatientRecord">, "adapterId" | "patientId">;
type AvailabilityOptions = Without<SentOn<"tarnel:adapter:readAvailability">, "adapterId">;
type AppointmentRange = Without<SentOn<"tarnel:adapter:listAppointmentsRange">, "adapterId">;
type TaskId = SentOn<"tarnel:adapter:runCuaPopularTask">["taskId"];

export const adapters = {
  listAdapters: () => ask("tarnel:adapters:list"),
  getSyncManifest: (adapterId: AdapterId) => ask("tarnel:adapter:getSyncManifest", { adapterId }),
  detectActivePms: () => ask("tarnel:adapter:detectActive"),
  onPmsChanged: hear("tarnel:event:pmsChanged"),
  testConnection: (adapterId: AdapterId, creds: Record<string, unknown>) =>
    ask("tarnel:adapter:testConnection", { adapterId, creds }),
  clearAdapterCache: (adapterId: AdapterId) => ask("tarnel:adapter:clearCache", { adapterId }),
  clearAllAdapterCaches: (clinicId?: string | null) => ask("tarnel:adapter:clearAllCaches", { clinicId }),

  getPatient: (adapterId: AdapterId, patientId: string) => ask("tarnel:adapter:getPatient", { adapterId, patientId }),
  searchPatients: (adapterId: AdapterId, query: string, limit?: number) =>
    ask("tarnel:adapter:searchPatients", { adapterId, query, limit }),
  searchPatientsExt: (adapterId: AdapterId, query: string, options: { dob?: string; limit?: number } = {}) =>
    ask("tarnel:adapter:searchPatientsExt", { adapterId, query, ...options }),
  listPatients: (adapterId: AdapterId) => ask("tarnel:adapter:listPatients", { adapterId }),
  getPatientsSummary: (adapterId: AdapterId, sampleLimit?: number) =>
    ask("tarnel:adapter:getPatientsSummary", { adapterId, sampleLimit }),
  getTendwellRiskRows: (adapterId: AdapterId) => ask("tarnel:adapter:getTendwellRiskRows", { adapterId }),
  identityEnrich: (adapterId: AdapterId, names: string[]) => ask("tarnel:adapter:identityEnrich", { adapterId, names }),
  onPatientsImported: hear("tarnel:event:patientsImported"),
  onAutomationErrorReported: hear("tarnel:event:automationErrorReported"),

  listAllNotes: (adapterId: AdapterId) => ask("tarnel:adapter:listAllNotes", { adapterId }),
  getPatientChart: (adapterId: AdapterId, patientId: string) =>
    ask("tarnel:adapter:getPatientChart", { adapterId, patientId }),
  getPatientRecord: (adapterId: AdapterId, patientId: string, options: RecordOptions = {}) =>
    ask("tarnel:adapter:getPatientRecord", { adapterId, patientId, ...options }),

  listAppointmentsToday: (adapterId: AdapterId, providerExternalId?: string) =>
    ask("tarnel:adapter:listAppointmentsToday", { adapterId, providerExternalId }),
  listAppointmentsRange: (adapterId: AdapterId, range: AppointmentRange) =>
    ask("tarnel:adapter:listAppointmentsRange", { adapterId, ...range }),
  listScheduleRoster: (adapterId: AdapterId) => ask("tarnel:adapter:listScheduleRoster", { adapterId }),
  readAvailability: (adapterId: AdapterId, options: AvailabilityOptions = {}) =>
    ask("tarnel:adapter:readAvailability", { adapterId, ...options }),

  pushNote: (adapterId: AdapterId, patientId: string, note: NotePayload) =>
    ask("tarnel:adapter:pushNote", { adapterId, patientId, note }),
  pushOdontogram: (adapterId: AdapterId, patientId: string, odontogram: OdontogramPayload) =>
    ask("tarnel:adapter:pushOdontogram", { adapterId, patientId, odontogram }),
  bookAppointment: (booking: SentOn<"tarnel:adapter:bookAppointment">) =>
    ask("tarnel:adapter:bookAppointment", booking),
  updateAppointment: (adapterId: AdapterId, externalId: string, newStartsAt: string) =>
    ask("tarnel:adapter:updateAppointment", { adapterId, externalId, newStartsAt }),

  runCuaPopularTask: (adapterId: AdapterId, taskId: TaskId, params?: Record<string, unknown>, runId?: string) =>
    ask("tarnel:adapter:runCuaPopularTask", { adapterId, taskId, params, runId }),
  answerPopularTask: (runId: string, choice: string) => ask("tarnel:adapter:answerPopularTask", { runId, choice }),
  onPopularTaskDelta: hear("tarnel:event:popularTaskDelta"),
  runScopedScreenTask: (adapterId: AdapterId, brief: SentOn<"tarnel:adapter:runScopedScreenTask">["brief"]) =>
    ask("tarnel:adapter:runScopedScreenTask", { adapterId, brief }),
  listReceipts: () => ask("tarnel:agenda:receipts:list"),
  getReceipt: (id: string) => ask("tarnel:agenda:receipts:get", { id }),

  saveAdapterCredentials: (adapterId: AdapterId, creds: Record<string, unknown>) =>
    ask("tarnel:settings:saveAdapterCredentials", { adapterId, creds }),
  detectOpenDentalConfig: () => ask("tarnel:directDb:detectOpenDentalConfig"),
  getDirectDbStatus: () => ask("tarnel:directDb:getStatus"),
  clearDirectDb: () => ask("tarnel:directDb:clear"),
  setDirectDbWritesAllowed: (allowed: boolean) => ask("tarnel:directDb:setWritesAllowed", { allowed }),
};
