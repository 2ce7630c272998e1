import { readFile } from "node:fs/promises";
import { isJsonObject } from "../../../../shared/json.ts";
import type { Appointment } from "../../../../shared/records/schedule.ts";
import type { ScheduleReadRefusal } from "../../../../shared/runs/popularTasks.ts";
import { log } from "../../../base/log.ts";
import { getRuntimeEnvOverride } from "../../process/overrides.ts";
import { type EngineRow, fieldText, parseEngineJson } from "../engineRow.ts";
import { lengthFromEndTime, parseApptTime } from "./appointmentTimes.ts";
import { calendarRowPmsId } from "./calendarRows.ts";
import { isPatientRow } from "./patientRows.ts";

/** What a chart walk saw of the day's schedule; null where the engine did not say. */
export interface ParsedSchedule {
  appointments: Appointment[];
  /** The engine listed the day's rows, and none is a patient's. */
  namesNobody: boolean;
  observedDate: string | null;
  dateVerified: boolean | null;
  expectedDate: string | null;
  gridReadable: boolean | null;
  unreadableReason: string | null;
  captureGeometry: CaptureGeometry | null;
  scheduleReadRefusal: ScheduleReadRefusal | null;
}

/** How large the engine's picture of the schedule was, and how many screen pixels went into one of its own. */
interface CaptureGeometry {
  captureWidth: number | null;
  downsampleRatio: number | null;
}

/** The practice software's window as the program measured it. */
export interface MeasuredCapture {
  /** 0 without a window. */
  measuredCaptureWidth: number;
  measuredDpiScale: number;
}

const DEFAULT_APPOINTMENT_MINUTES = 30;
const MAX_ROW_MINUTES = 480;

/**
 * Reads the schedule that the engine wrote beside a charts file: `{todays_date_observed, visible_day_label,
 * expected_date, date_verified, grid_readable, unreadable_reason, capture_geometry: {capture_width, downsample_ratio},
 * schedule_read_refusal: {reason}, appointments: [{patient_name, appt_time, duration_minutes, end_time, column_label,
 * pms_patient_id}]}`, every field optional; a refusal may also be its reason alone. A missing or broken file says nothing
 * about the day.
 */
export async function parseSchedulesJson(sidecarPath: string, measured: MeasuredCapture): Promise<ParsedSchedule> {
  const parsed = parseEngineJson(await readFile(sidecarPath, "utf8").catch(() => ""));
  const sidecar = isJsonObject(parsed) ? parsed : {};
  const schedule: ParsedSchedule = {
    appointments: [],
    namesNobody: false,
    observedDate: fieldText(sidecar.todays_date_observed) || null,
    dateVerified: flag(sidecar.date_verified),
    expectedDate: fieldText(sidecar.expected_date) || null,
    gridReadable: flag(sidecar.grid_readable),
    unreadableReason: fieldText(sidecar.unreadable_reason) || null,
    captureGeometry: captureGeometry(sidecar.capture_geometry),
    scheduleReadRefusal: scheduleRefusalFromCuaJson(sidecar, measured),
  };
  if (schedule.dateVerified === false) {
    const saw = fieldText(sidecar.visible_day_label) || schedule.observedDate || "?";
    const expected = schedule.expectedDate ?? "?";
    log("tarnel", `schedule sidecar rejected: CUA read an unverified day (expected ${expected}, saw ${saw})`);
    return schedule;
  }
  if (schedule.scheduleReadRefusal || !Array.isArray(sidecar.appointments)) return schedule;
  const appointments = sidecar.appointments.map(scheduleRowToAppointment).filter((appointment) => appointment !== null);
  return { ...schedule, appointments, namesNobody: !sidecar.appointments.some(isPatientRow) };
}

/** One row of today's schedule; null without a patient's name or a time that can be read. */
export function scheduleRowToAppointment(row: unknown, index: number): Appointment | null {
  if (!isJsonObject(row)) return null;
  const name = fieldText(row.patient_name);
  const start = parseApptTime(row.appt_time);
  if (!name || start === null) return null;
  const provider = columnProvider(row);
  return {
    externalId: `cua_appt_${index}_${name.replace(/\s+/g, "_")}`,
    patientExternalId: calendarRowPmsId(row),
    startsAt: todayAt(start),
    endsAt: todayAt(start + rowMinutes(row, start)),
    status: "scheduled",
    ...(provider && { providerExternalId: provider }),
    description: name,
  };
}

/** Why the schedule that the engine saw can't be trusted; null when it can. Reads a sidecar as well as a result. */
export function scheduleRefusalFromCuaJson(result: EngineRow, measured: MeasuredCapture): ScheduleReadRefusal | null {
  const geometry = captureGeometry(result.capture_geometry);
  const reason = refusalReason(result, geometry?.downsampleRatio ?? 0);
  if (!reason) return null;
  return {
    refused: true,
    reason,
    captureWidth: geometry?.captureWidth ?? (measured.measuredCaptureWidth || null),
    downsampleRatio: geometry?.downsampleRatio ?? null,
  };
}

/** Whether the engine saw today's schedule for certain, and nobody on it. */
export function isEmptyDayRead(schedule: ParsedSchedule): boolean {
  return (
    !schedule.scheduleReadRefusal &&
    schedule.dateVerified === true &&
    schedule.gridReadable !== false &&
    schedule.namesNobody
  );
}

function refusalReason(result: EngineRow, downsampleRatio: number): ScheduleReadRefusal["reason"] | null {
  const told = result.schedule_read_refusal;
  if (isJsonObject(told) && told.refused !== false) return knownReason(told.reason);
  if (fieldText(told)) return knownReason(told);
  if (result.grid_readable === false) return knownReason(result.unreadable_reason);
  const knob = "CORVANE_MAX_DOWNSAMPLE_RATIO";
  const ceiling = Number(getRuntimeEnvOverride(knob) ?? process.env[knob]);
  return ceiling > 0 && downsampleRatio > ceiling ? "capture_too_wide" : null;
}

function knownReason(value: unknown): ScheduleReadRefusal["reason"] {
  const reasons = ["capture_too_wide", "grid_not_found", "schedule_too_narrow"] as const;
  return reasons.find((reason) => reason === value) ?? "text_illegible";
}

function captureGeometry(value: unknown): CaptureGeometry | null {
  if (!isJsonObject(value)) return null;
  return { captureWidth: positive(value.capture_width), downsampleRatio: positive(value.downsample_ratio) };
}

function positive(value: unknown): number | null {
  return typeof value === "number" && value > 0 ? value : null;
}

function flag(value: unknown): boolean | null {
  return typeof value === "boolean" ? value : null;
}

/** A column's heading names its provider, unless it is only a number or could not be read. */
function columnProvider(row: EngineRow): string {
  const label = fieldText(row.column_label);
  return /\p{L}/u.test(label) && !/unreadable/i.test(label) ? label : "";
}

function rowMinutes(row: EngineRow, start: number): number {
  const minutes = Number(fieldText(row.duration_minutes));
  if (minutes >= 1 && minutes <= MAX_ROW_MINUTES) return minutes;
  return lengthFromEndTime(start, row.appt_end_time ?? row.end_time) ?? DEFAULT_APPOINTMENT_MINUTES;
}

function todayAt(minutes: number): string {
  const time = new Date();
  time.setHours(0, minutes, 0, 0);
  return time.toISOString();
}
