// Whose failure it was, and what a notice calls it.
import {
  CUA_TICKET_ERROR_CODES,
  type CuaFailure,
  type CuaTicketErrorCode,
  coerceFailure,
  failureCodeFromWatchtower,
  makeFailure,
} from "../../../shared/runs/failure.ts";
import type { CuaLane } from "../../../shared/runs/lane.ts";
import { normalizeWireSlug } from "../runIds.ts";

/** A run that failed, or was refused before the engine started, as its finder tells it. */
export interface RunFailureInput {
  /** The journal's, or one minted for the occasion. */
  runId: string;
  taskId: string;
  pmsId: string;
  /** An incident's error code, or the finder's own. */
  errorCode?: string | null;
  /** "skill_absent" when there is no verified skill for the task. */
  refusalCode?: string | null;
  failure?: CuaFailure | null;
  lane?: CuaLane | null;
  /** One line. Like `stderrTail`, it may name a patient and leaves only sealed. */
  detail: string;
  stderrTail?: string;
}

/** The codes of broken surroundings that tickets know under another name. */
const INFRA_TICKET_PROJECTION = new Map<string, CuaTicketErrorCode>([
  ["budget_abort", "timeout"],
  ["token_abort", "timeout"],
  ["cua_dead", "killed"],
  ["cua_unavailable", "spawn_error"],
  ["runtime_corrupt", "runtime_import_error"],
  ["crash_main", "killed"],
  ["crash_renderer", "killed"],
  ["crash_child", "killed"],
  ["network", "http_5xx_upstream"],
  ["update_failure", "runtime_import_error"],
  ["parse_error", "runtime_import_error"],
]);

const INFRA_ERROR_CODES = new Set<string>([
  ...CUA_TICKET_ERROR_CODES.filter((code) => code !== "skill_absent" && code !== "escalation"),
  ...INFRA_TICKET_PROJECTION.keys(),
  "unknown",
]);

/** The agent lacked the know-how, so a person can show it; otherwise something around it broke. */
export function isTeachableFailure({ refusalCode, failure, errorCode }: RunFailureInput): boolean {
  if (refusalCode === "skill_absent") return true;
  return failure?.code !== "clinic_config_handoff" && !isInfraErrorCode(errorCode);
}

export function isInfraErrorCode(code: string | null | undefined): boolean {
  return INFRA_ERROR_CODES.has(code ?? "");
}

export function toTicketErrorCode({ refusalCode, errorCode }: RunFailureInput): CuaTicketErrorCode {
  if (refusalCode === "skill_absent") return "skill_absent";
  return asTicketCode(INFRA_TICKET_PROJECTION.get(errorCode ?? "") ?? errorCode);
}

/** The code as a notice carries it: none but those that tickets know. */
export function normalizeTicketErrorCode(input: RunFailureInput): CuaTicketErrorCode {
  return asTicketCode(toTicketErrorCode(input));
}

/** The engine's own record, else what the codes say. */
export function failureForNotice(input: RunFailureInput): CuaFailure {
  return coerceFailure(input.failure) ?? makeFailure(failureCodeFromWatchtower(input), null, "");
}

/** The same for two runs that failed in the same way at the same place. */
export function failureSignature({ taskId, pmsId, errorCode, refusalCode, failure }: RunFailureInput): string {
  const codes = [errorCode, refusalCode, failure?.code].map((code) => code?.trim() || "-");
  const job = [taskId, pmsId].map((id) => normalizeWireSlug(id, "unknown"));
  return [...job, ...codes, failure?.step ?? "-"].join("|");
}

function asTicketCode(given: string | null | undefined): CuaTicketErrorCode {
  return CUA_TICKET_ERROR_CODES.find((code) => code === given) ?? "escalation";
}
