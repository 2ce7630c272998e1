/** A correction that run after run does without is switched off. */

import { log } from "../base/log.ts";
import { editEnvelope } from "./envelope.ts";
import {
  AUTO_REVERT_AFTER_FALLBACKS,
  noteCleanRun,
  noteFallback,
  readEntry,
  revertsAtNextFallback,
} from "./ledgers/adjustments.ts";
import { updatePref } from "./store.ts";

/** Notes what a successful run made of a rule that was in effect. One that was simply typed is not followed up. */
export function followCorrection(prefId: string, wasApplied: boolean): void {
  const entry = readEntry(prefId);
  if (entry.state === "unchecked" && entry.baseline === null) return;
  if (wasApplied) noteCleanRun(prefId);
  // The rule goes first: once the ledger has it as reverted, no run would try again.
  else if (revertsAtNextFallback(entry) && !switchOff(prefId))
    log("adjustments", `${prefId} could not be stood down; the next run tries again`);
  else if (noteFallback(prefId).autoReverted)
    log("adjustments", `${prefId} stood down after ${AUTO_REVERT_AFTER_FALLBACKS} fallbacks in a row`);
}

/** False when the file can't be read or written now. A rule that is gone, or off already, needs nothing. */
function switchOff(prefId: string): boolean {
  const edit = editEnvelope();
  if (!edit) return false;
  const result = updatePref({ clinicId: edit.envelope.clinic_id, prefId, status: "disabled" }, { unasked: true });
  return result.ok || result.reason !== "write_failed";
}
