/** The single fields of a receipt, read from whatever the engine or a stored file holds. */

import type { RunReceipt } from "../../../shared/channels/clinic/runs.ts";
import { isJsonObject } from "../../../shared/json.ts";

const LEDGER_COUNT_KEYS = [
  "changes_verified",
  "changes_pending",
  "changes_failed",
  "parked",
  "assumptions",
  "side_effects",
] as const;
const LEDGER_COUNT_MAX = 100_000;

const EARLIEST_EPOCH_MS = Date.UTC(2000, 0, 1);
const LATEST_EPOCH_MS = Date.UTC(2100, 0, 1);

type Ledger = NonNullable<RunReceipt["ledger"]>;

export function coerceSkillTaskSignature(value: unknown): string | null {
  return typeof value === "string" && /^[a-z0-9_-]{1,64}::[a-z0-9_]{1,64}$/.test(value) ? value : null;
}

/** The counts of what a run changed; null when none of them is sound. */
export function coerceLedger(value: unknown): Ledger | null {
  if (!isJsonObject(value)) return null;
  const ledger: Ledger = {};
  for (const key of LEDGER_COUNT_KEYS) {
    const count = value[key];
    if (typeof count === "number" && Number.isInteger(count) && count >= 0 && count <= LEDGER_COUNT_MAX)
      ledger[key] = count;
  }
  if (typeof value.fell_short === "boolean") ledger.fell_short = value.fell_short;
  return Object.keys(ledger).length > 0 ? ledger : null;
}

/** A time in ISO form, and its source where that was not a written date. */
export function coerceTime(value: unknown, now: number): { at: string; source?: "epoch" | "tarnel_fallback" } {
  const text = typeof value === "string" ? value.trim() : "";
  const epoch = /^-?\d+(\.\d+)?$/.test(text) ? Number(text) : value;
  if (typeof epoch === "number") {
    const ms = epoch > 1e12 ? epoch : epoch * 1000;
    if (ms >= EARLIEST_EPOCH_MS && ms < LATEST_EPOCH_MS) return { at: new Date(ms).toISOString(), source: "epoch" };
  } else if (!Number.isNaN(Date.parse(text))) {
    return { at: new Date(text).toISOString() };
  }
  return { at: new Date(now).toISOString(), source: "tarnel_fallback" };
}

/** A path that stays inside the run's own folder. */
export function isSafeScreenshot(value: unknown): value is string {
  return typeof value === "string" && value !== "" && !/\.\.|^[\\/]|^[A-Za-z]:/.test(value);
}
