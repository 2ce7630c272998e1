/** How many successful runs had each rule in effect. */

import { rmSync } from "node:fs";
import { join } from "node:path";
import type { AppliedPreferences } from "../../../shared/channels/clinic/preferences.ts";
import { textOr } from "../../../shared/json.ts";
import { log, messageOf } from "../../base/log.ts";
import { compareTexts } from "../../base/texts/compareTexts.ts";
import { resolveCuaDataHome } from "../../engine/home/dataHome.ts";
import { MAX_PREFS_PER_CLINIC } from "../rule.ts";
import { countIn, ledgerFile } from "./ledgerFile.ts";

const MAX_APPLIED_ENTRIES = MAX_PREFS_PER_CLINIC;

type AppliedEntry = AppliedPreferences[string];

const file = ledgerFile<AppliedEntry>(appliedPath, {
  parseEntry(stored) {
    const count = countIn(stored.count);
    if (count === null) return null;
    return { count, last_at: textOr(stored.last_at, ""), last_receipt_id: textOr(stored.last_receipt_id, null) };
  },
  onUnusable: (error) => log("prefs", `unreadable applied ledger (${messageOf(error)})`),
  onUnwritten: (error) => log("prefs", `applied-ledger write failed: ${messageOf(error)}`),
});

export function appliedPath(): string {
  return join(resolveCuaDataHome(), "agent-preferences-applied.json");
}

export function readApplied(): AppliedPreferences {
  return file.read();
}

/** Counts one run for each of these rules, and answers the ledger as it then stands. */
export function bumpApplied(prefIds: readonly string[], receiptId: string | null = null): AppliedPreferences {
  const ids = new Set(prefIds.filter((id) => typeof id === "string" && id !== ""));
  if (ids.size === 0) return readApplied();
  const now = new Date().toISOString();
  return file.change((ledger) => {
    const others = [...ledger].filter(([id]) => !ids.has(id));
    others.sort(([, a], [, b]) => compareTexts(a.last_at, b.last_at));
    for (const id of ids)
      ledger.set(id, { count: (ledger.get(id)?.count ?? 0) + 1, last_at: now, last_receipt_id: receiptId });
    const oldestFirst = [...others.map(([id]) => id), ...ids];
    for (const id of oldestFirst.slice(0, -MAX_APPLIED_ENTRIES)) ledger.delete(id);
    return Object.fromEntries(ledger);
  });
}

export function clearApplied(): void {
  try {
    rmSync(appliedPath(), { force: true });
  } catch (error) {
    log("prefs", `applied-ledger clear failed: ${messageOf(error)}`);
  }
}
