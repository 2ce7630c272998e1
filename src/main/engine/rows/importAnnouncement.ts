import type { ImportAnnouncement } from "../../../shared/records/schedule.ts";
import { countPatientRows } from "./schedule/patientRows.ts";

interface ScheduleImport {
  rows?: unknown[];
  /** The appointments now cached for the day. */
  cachedCount: number;
  success: boolean;
  partial: boolean;
  cancelled: boolean;
  /** "YYYY-MM-DD" */
  runDate: string;
}

export function buildImportAnnouncement(run: ScheduleImport): ImportAnnouncement {
  return {
    count: run.cachedCount,
    partial: run.partial,
    finished: run.success && !run.cancelled && !run.partial,
    day: run.runDate,
    patientRows: countPatientRows(run.rows),
  };
}
