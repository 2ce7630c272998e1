import { adoptClinic, saveFromWebApp, updateFromWebApp } from "../preferences/fromWebApp.ts";
import { readApplied } from "../preferences/ledgers/applied.ts";
import { deletePref, listPrefs } from "../preferences/store.ts";
import { markSynced, mergeRemote } from "../preferences/sync.ts";
import { handle } from "./handle.ts";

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
  });
}
