import { runAdjustmentCheck, setAdjustmentState } from "../../fleet/corrections/actions.ts";
import { listAdjustments } from "../../fleet/corrections/list.ts";
import { adoptClinic, saveFromWebApp, updateFromWebApp } from "../../preferences/fromWebApp.ts";
import { readApplied } from "../../preferences/ledgers/applied.ts";
import { deletePref, listPrefs } from "../../preferences/store.ts";
import { markSynced, mergeRemote } from "../../preferences/sync.ts";
import { humanAtInvoke } from "../../webApp/presence.ts";
import { handle } from "../handle.ts";

export function handlePreferenceRequests(): void {
  handle({
    PREFS_LIST: () => ({ preferences: listPrefs() }),
    PREFS_SAVE: (rule) => saveFromWebApp(rule),
    PREFS_UPDATE: (change) => updateFromWebApp(change),
    PREFS_DELETE: (which) => deletePref(which),
    PREFS_MERGE: ({ rows, clinicId }) => mergeRemote(rows, clinicId ?? null),
    PREFS_MARK_SYNCED: ({ prefId, rev }) => markSynced(prefId, rev),
    PREFS_APPLIED: () => ({ applied: readApplied() }),
    PREFS_ADOPT_CLINIC: ({ clinicId }) => adoptClinic(clinicId),
    ADJUSTMENTS_LIST: () => listAdjustments(),
    ADJUSTMENTS_SET_STATE: ({ prefId, state }) => setAdjustmentState(prefId, state),
    ADJUSTMENTS_RUN_CHECK: ({ prefId }, page) => runAdjustmentCheck(prefId, { humanAtInvoke: humanAtInvoke(page) }),
  });
}
