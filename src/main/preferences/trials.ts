/** A correction is tried before it is used: how a rule comes to be on trial, and how a run takes it along. */

import { getCuaVersionInfo } from "../engine/version/versionInfo.ts";
import { readEnvelope } from "./envelope.ts";
import { clearCheckArmed, noteCheckArmed, noteSaved, readEntry } from "./ledgers/adjustments.ts";
import { rulesOfScope } from "./rule.ts";

const TRIAL_COMPOSE_TTL_MS = 15 * 60_000;

let composing: { pmsId: string; taskId: string; atMs: number } | null = null;

/** The next rule that the web app saves for this job is a correction. */
export function armTrialCompose({
  pmsId,
  taskId,
  atMs = performance.now(),
}: {
  pmsId: string;
  taskId: string;
  atMs?: number;
}): void {
  composing = { pmsId, taskId, atMs };
}

export function isTrialComposeArmed(pmsId: string, taskId: string, now = performance.now()): boolean {
  if (composing && now - composing.atMs > TRIAL_COMPOSE_TTL_MS) composing = null;
  return composing?.pmsId === pmsId && composing.taskId === taskId;
}

/** True once. */
export function consumeTrialCompose(pmsId: string, taskId: string, now = performance.now()): boolean {
  const armed = isTrialComposeArmed(pmsId, taskId, now);
  if (armed) composing = null;
  return armed;
}

/** Notes a rule that was just saved on trial, with the engine it was made against, and arms its check. */
export function beginTrial(prefId: string): void {
  noteSaved(prefId, getCuaVersionInfo().running);
  noteCheckArmed(prefId);
}

/** Takes the correction that waits to be tried by the next run of this job. */
export function consumeArmedTrialFor(plannerTaskId: string, pmsId: string): string | null {
  const rules = rulesOfScope(readEnvelope().preferences, { pms_id: pmsId, task_id: plannerTaskId });
  const armed = rules.find(({ pref_id, status }) => status === "trial" && readEntry(pref_id).check_armed_at);
  if (!armed) return null;
  clearCheckArmed(armed.pref_id);
  return armed.pref_id;
}
