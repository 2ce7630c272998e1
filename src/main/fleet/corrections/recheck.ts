/** A correction was approved with one version of the engine. With another, it goes back on trial. */

import { log, messageOf } from "../../base/log.ts";
import { getCuaVersionInfo } from "../../engine/version/versionInfo.ts";
import { readEnvelope } from "../../preferences/envelope.ts";
import { needsRecheck, noteNeedsRecheck, readAdjustments } from "../../preferences/ledgers/adjustments.ts";
import { updatePref } from "../../preferences/store.ts";

export function recheckCorrectionsAtStart(): void {
  try {
    const { length } = recheckAgainstBaseline(getCuaVersionInfo().running);
    if (length === 0) return;
    log("adjustments", `${length} correction(s) paused for re-checking — the standard job changed underneath them`);
  } catch (error) {
    log("adjustments", `baseline re-check skipped: ${messageOf(error)}`);
  }
}

/** Answers the rules that it has put back. What a person has switched off stays off. */
export function recheckAgainstBaseline(running: string | null): string[] {
  const { clinic_id: clinicId, preferences } = readEnvelope();
  const switchedOff = preferences.filter(({ status }) => status === "disabled").map(({ pref_id }) => pref_id);
  const paused: string[] = [];
  for (const [prefId, entry] of Object.entries(readAdjustments())) {
    if (!needsRecheck(entry, running) || switchedOff.includes(prefId)) continue;
    const changed = updatePref({ clinicId, prefId, status: "trial" }, { unasked: true });
    if (!changed.ok && changed.reason !== "no_change") continue;
    noteNeedsRecheck(prefId, running);
    paused.push(prefId);
  }
  return paused;
}
