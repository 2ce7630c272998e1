import { z } from "zod";
import { isJsonObject } from "../json.ts";
import { shownText } from "../text.ts";

/** Why an engine run ended without its result. */
export const FAILURE_CODES = [
  "anchor_not_found",
  "unexpected_window",
  "pms_dialog",
  "verifier_failed",
  "timeout",
  "budget_exhausted",
  "user_cancelled",
  "skill_absent",
  "consent_off",
  "pms_not_running",
  "clinic_config_handoff",
  "user_reported",
  "unknown",
] as const;
type FailureCode = (typeof FAILURE_CODES)[number];

export function toFailureCode(value: unknown): FailureCode {
  return FAILURE_CODES.find((code) => code === value) ?? "unknown";
}

export const FAILURE_DETAIL_MAX = 160;

export const cuaFailureSchema = z.object({
  code: z.enum(FAILURE_CODES),
  step: z.int().min(1).max(999).nullable(),
  detail: z.string().max(FAILURE_DETAIL_MAX),
});
export type CuaFailure = z.infer<typeof cuaFailureSchema>;

/** The failure record in whatever the engine or a stored file holds; null when there is none. */
export function coerceFailure(value: unknown): CuaFailure | null {
  if (!isJsonObject(value)) return null;
  const { code, step, detail } = value;
  return makeFailure(code, step, detail);
}

export function makeFailure(code: unknown, step: unknown, detail: unknown): CuaFailure {
  const n = toWholeNumber(step) ?? 0;
  return { code: toFailureCode(code), step: n >= 1 && n <= 999 ? n : null, detail: scrubFailureDetail(detail) };
}

/** One short line without control characters. */
export function scrubFailureDetail(value: unknown): string {
  return shownText(value, FAILURE_DETAIL_MAX);
}

const CODE_OF_INCIDENT = new Map<string, FailureCode>([
  ["skill_absent", "skill_absent"],
  ["timeout", "timeout"],
  ["budget_abort", "budget_exhausted"],
  ["budget_exhausted", "budget_exhausted"],
  ["killed", "user_cancelled"],
  ["cancelled", "user_cancelled"],
  ["user_cancelled", "user_cancelled"],
  ["pms_window_closed", "pms_not_running"],
  ["schedule_window_absent", "pms_not_running"],
  ["pms_not_running", "pms_not_running"],
  ["cua_unavailable", "pms_not_running"],
  ["foreground_contention", "unexpected_window"],
  ["unexpected_window", "unexpected_window"],
  ["consent_off", "consent_off"],
  ["clinic_config_handoff", "clinic_config_handoff"],
  ["anchor_not_found", "anchor_not_found"],
  ["pms_dialog", "pms_dialog"],
  ["verifier_failed", "verifier_failed"],
]);

/** What an incident's codes say of a run that left no failure record of its own. */
export function failureCodeFromWatchtower(incident: {
  errorCode?: string | null;
  refusalCode?: string | null;
}): FailureCode {
  if (incident.refusalCode === "skill_absent") return "skill_absent";
  return CODE_OF_INCIDENT.get(incident.errorCode ?? "") ?? "unknown";
}

/** A whole number of 0 or more, also as text of 1 to 6 digits. */
export function toWholeNumber(value: unknown): number | null {
  if (typeof value === "number") return Number.isSafeInteger(value) && value >= 0 ? value : null;
  return typeof value === "string" && /^\d{1,6}$/.test(value) ? Number(value) : null;
}

/** What became of a failed run's report. */
export interface AutoTicketReport {
  /** The agent lacked the know-how, so a person can show it; otherwise something around it broke. */
  teachable: boolean;
  /** A sealed bundle was handed to the web app's page. */
  bundleFiled: boolean;
  bundleId?: string;
  rateLimited: boolean;
  reported: boolean;
  /** The answer repeats that of an earlier report of the same failure. */
  duplicate?: true;
}

/** The run, the step and the failure that a person's correction is about. */
export interface CorrectionContext {
  runId: string;
  taskId: string;
  pmsId: string;
  step: number | null;
  code: string | null;
}

/** The model's service or the engine's process failed. Incidents and notices name these alike. */
export const TECHNICAL_ERROR_CODES = [
  "http_400_rejected",
  "http_401_403_auth",
  "http_429_rate_limited",
  "http_5xx_upstream",
  "runtime_import_error",
  "spawn_error",
  "timeout",
  "killed",
] as const;

/** What a run-failed notice to the web app calls the failure. */
export const CUA_TICKET_ERROR_CODES = [
  ...TECHNICAL_ERROR_CODES,
  "foreground_contention",
  "pms_window_closed",
  "schedule_window_absent",
  "clinic_config_handoff",
  "skill_absent",
  "escalation",
] as const;
export type CuaTicketErrorCode = (typeof CUA_TICKET_ERROR_CODES)[number];
