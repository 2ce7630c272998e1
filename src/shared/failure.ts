import { z } from "zod";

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
export type FailureCode = (typeof FAILURE_CODES)[number];

export function toFailureCode(value: unknown): FailureCode {
  return FAILURE_CODES.find((code) => code === value) ?? "unknown";
}

export const cuaFailureSchema = z.object({
  code: z.enum(FAILURE_CODES),
  step: z.int().min(1).max(999).nullable(),
  detail: z.string().max(160),
});
export type CuaFailure = z.infer<typeof cuaFailureSchema>;

/** What a run-failed notice to the web app calls the failure. */
export const CUA_TICKET_ERROR_CODES = [
  "http_400_rejected",
  "http_401_403_auth",
  "http_429_rate_limited",
  "http_5xx_upstream",
  "runtime_import_error",
  "spawn_error",
  "timeout",
  "killed",
  "foreground_contention",
  "pms_window_closed",
  "schedule_window_absent",
  "clinic_config_handoff",
  "skill_absent",
  "escalation",
] as const;
export type CuaTicketErrorCode = (typeof CUA_TICKET_ERROR_CODES)[number];
