/** What holds besides the store's own rules when it is the web app that asks. */

import type { PrefStoreResult } from "../../shared/channels/clinic/preferences.ts";
import { log } from "../base/log.ts";
import { purgeIfClinicChanged } from "./clinic.ts";
import { editEnvelope } from "./envelope.ts";
import { type NewPref, type PrefChange, savePref, updatePref } from "./store.ts";
import { beginTrial, consumeTrialCompose, isTrialComposeArmed } from "./trials.ts";

/** A refused text leaves the arm standing: put right and sent again, it is still a correction that needs its check. */
export function saveFromWebApp(rule: Omit<NewPref, "status">): PrefStoreResult {
  const now = performance.now();
  const onTrial = isTrialComposeArmed(rule.pmsId, rule.taskId, now);
  const saved = savePref({ ...rule, status: onTrial ? "trial" : "active" });
  if (saved.ok && consumeTrialCompose(rule.pmsId, rule.taskId, now)) beginTrial(saved.pref.pref_id);
  return saved;
}

/** Only an approved check takes a rule from its trial straight into use. */
export function updateFromWebApp(change: PrefChange): PrefStoreResult {
  if (change.status === "active") {
    const rules = editEnvelope()?.envelope.preferences;
    if (!rules) return { ok: false, reason: "write_failed" };
    const onTrial = rules.some(({ pref_id, status }) => pref_id === change.prefId && status === "trial");
    if (onTrial) return { ok: false, reason: "needs_check" };
  }
  return updatePref(change);
}

export function adoptClinic(clinicId: string): { ok: boolean; changed: boolean; removed: number } {
  const { failed, changed, removed } = purgeIfClinicChanged(clinicId);
  if (removed > 0) log("prefs", `clinic adopted — ${removed} rule(s) from the previous clinic purged`);
  return { ok: !failed, changed, removed };
}

/** False when the other clinic's rules are still there. */
export function purgeAtUserSwitch(clinicId: string | null): boolean {
  const { failed, removed } = purgeIfClinicChanged(clinicId);
  if (failed) log("prefs", "purge on user switch failed: the store could not be read or written");
  if (removed > 0) log("prefs", `user switch purged ${removed} rule(s)`);
  return !failed;
}
