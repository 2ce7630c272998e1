/** What the web app's server says of the clinic's rules: its own rows, and which of ours it has taken. */

import type { AgentPreference } from "../../shared/channels/clinic/preferences.ts";
import { log } from "../base/log.ts";
import { forClinic, normalClinicId } from "./clinic.ts";
import { editEnvelope, emptyEnvelope } from "./envelope.ts";
import { mergePrefs } from "./reconcile.ts";
import { isPrefIdForClinic, MAX_ACTIVE_PREFS_PER_SCOPE, parseRule } from "./rule.ts";

/** The server's rows are neither screened nor held to the caps: every workstation must end with the same rules. */
export function mergeRemote(
  rows: unknown,
  givenClinic: string | null,
): { ok: boolean; count: number; dirty: string[]; rejected: number } {
  const found = editEnvelope();
  if (!found) return { ok: false, count: 0, dirty: [], rejected: 0 };
  const owner = found.envelope.clinic_id;
  const clinicId = normalClinicId(givenClinic) ?? owner;
  const { envelope, write } = clinicId && owner ? forClinic(found, clinicId) : found;

  const sent: unknown[] = Array.isArray(rows) ? rows : [];
  const accepted = sent
    .flatMap((row) => parseRule(row) ?? [])
    .filter(({ pref_id }) => !clinicId || isPrefIdForClinic(pref_id, clinicId));
  const { merged, dirtyIds: dirty } = mergePrefs(envelope.preferences, accepted);
  const ok = write({ ...emptyEnvelope(clinicId), preferences: merged, dirty, synced_at: new Date().toISOString() });

  const rejected = sent.length - accepted.length;
  if (rejected > 0) log("prefs", `merge dropped ${rejected} row(s) (malformed or foreign clinic)`);
  logOverfullScopes(merged);
  return { ok, count: merged.length, dirty, rejected };
}

/** The server has the rule at this revision; a rule that was changed again meanwhile stays dirty. */
export function markSynced(prefId: string, rev: number): { ok: boolean; cleared: boolean } {
  const edit = editEnvelope();
  if (!edit) return { ok: false, cleared: false };
  const { envelope, write } = edit;
  const changedSince = envelope.preferences.some((rule) => rule.pref_id === prefId && rule.rev > rev);
  if (changedSince || !envelope.dirty.includes(prefId)) return { ok: true, cleared: false };
  const dirty = envelope.dirty.filter((id) => id !== prefId);
  return { ok: write({ ...envelope, dirty, synced_at: new Date().toISOString() }), cleared: true };
}

function logOverfullScopes(rules: AgentPreference[]): void {
  const active = rules.filter(({ status }) => status === "active");
  for (const [scope, { length }] of Map.groupBy(active, ({ scope }) => `${scope.pms_id}::${scope.task_id}`)) {
    if (length <= MAX_ACTIVE_PREFS_PER_SCOPE) continue;
    log("prefs", `${length} active rules for ${scope} exceeds the cap of ${MAX_ACTIVE_PREFS_PER_SCOPE}`);
  }
}
