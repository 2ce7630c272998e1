import type { AdapterDescriptor, ConnectionTestResult, PMSAdapter } from "../../shared/records/adapter.ts";
import type { Patient, PatientSummary } from "../../shared/records/patients.ts";
import type { Note } from "../../shared/records/record.ts";
import type { Appointment } from "../../shared/records/schedule.ts";
import type { PushNoteResult } from "../../shared/records/writes.ts";
import { NotImplementedError } from "./NotImplementedError.ts";

/** For practice software that nothing else reaches: a person pastes, and nothing is read or written. */
export class ClipboardAdapter implements PMSAdapter {
  readonly descriptor: AdapterDescriptor = {
    id: "clipboard",
    displayName: "Clipboard (Universal)",
    vendor: "Corvane",
    capabilities: {
      canDetect: false,
      canReadPatients: false,
      canReadAppointments: false,
      canWriteNote: false,
      canWriteOdontogram: false,
      canSmartPaste: true,
      needsCredentials: false,
    },
    status: "detected",
  };

  async detect(): Promise<boolean> {
    return true;
  }

  async connect(): Promise<void> {}

  async disconnect(): Promise<void> {}

  async testConnection(): Promise<ConnectionTestResult> {
    return { ok: true, latencyMs: 0 };
  }

  async getPatient(): Promise<Patient | null> {
    return null;
  }

  async searchPatients(): Promise<PatientSummary[]> {
    return [];
  }

  async listPatients(): Promise<Patient[]> {
    return [];
  }

  async listAllNotes(): Promise<Note[]> {
    return [];
  }

  async listAppointmentsToday(): Promise<Appointment[]> {
    return [];
  }

  async pushNote(): Promise<PushNoteResult> {
    throw new NotImplementedError("clipboard", "pushNote");
  }
}
