/** What one rule of a clinic is: its limits, its id, and how it is read from a file or from the web app. */

import type { AgentPreference } from "../../shared/channels/clinic/preferences.ts";
import { isJsonObject, textOr } from "../../shared/json.ts";

export const AGENT_PREFERENCE_SCHEMA = "agent-preference/v1";
export const MAX_PREF_TEXT_CHARS = 160;
export const MAX_ACTIVE_PREFS_PER_SCOPE = 6;
/** Deleted rules count too. */
export const MAX_PREFS_PER_CLINIC = 200;
export const SCOPE_SEG_RE = /^[a-z0-9][a-z0-9_-]{0,63}$/;

const PREF_ID_RE = /^ap_[A-Za-z0-9._-]{1,8}_[0-9a-f]{24}$/;
const STATUSES = ["active", "trial", "disabled", "deleted"] as const;

export function prefIdPrefix(clinicId: string): string {
  return `ap_${clinicId.slice(0, 8)}_`;
}

export function isPrefIdForClinic(prefId: string, clinicId: string): boolean {
  return PREF_ID_RE.test(prefId) && prefId.startsWith(prefIdPrefix(clinicId));
}

/** The rules for one job on one practice software. */
export function rulesOfScope(rules: AgentPreference[], wanted: AgentPreference["scope"]): AgentPreference[] {
  return rules.filter(({ scope }) => scope.pms_id === wanted.pms_id && scope.task_id === wanted.task_id);
}

/** Null for what is no rule. Neither the id's form nor the text is judged here. */
export function parseRule(value: unknown): AgentPreference | null {
  if (!isJsonObject(value) || !isJsonObject(value.scope)) return null;
  const { schema = AGENT_PREFERENCE_SCHEMA, pref_id, text, status } = value;
  const { pms_id, task_id } = value.scope;
  if (schema !== AGENT_PREFERENCE_SCHEMA || typeof text !== "string") return null;
  if (!isFilled(pref_id) || !isFilled(pms_id) || !isFilled(task_id)) return null;
  const rev = typeof value.rev === "object" ? 0 : Number(value.rev);
  return {
    schema,
    pref_id,
    scope: { pms_id, task_id },
    text,
    source: value.source === "pick" ? "pick" : "typed",
    field_key: textOr(value.field_key, null),
    // A status that only a later version knows must not put the rule to use.
    status: typeof status === "string" ? (STATUSES.find((known) => known === status) ?? "disabled") : "active",
    rev: Number.isFinite(rev) ? Math.trunc(rev) : 0,
    created_at: textOr(value.created_at, ""),
    updated_at: textOr(value.updated_at, ""),
    created_by: textOr(value.created_by, ""),
    updated_by: textOr(value.updated_by, ""),
    origin_receipt_id: textOr(value.origin_receipt_id, null),
  };
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
