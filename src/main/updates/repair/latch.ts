/**
 * The latch keeps repairs from looping. The process that starts the installer records the attempt, and the next one
 * judges it by its first clear probe.
 */
import { isJsonObject, numberOr, textOr } from "../../../shared/json.ts";
import { msSince } from "../../base/time/msSince.ts";
import { type ProbeVerdict, probeVerdictKind } from "../runtime/probeVerdict.ts";
import type { DeclineReason } from "./outcome.ts";

const REPAIR_WINDOW_MS = 24 * 3_600_000;
const REPAIR_MAX_SUCCESSES_PER_VERSION = 2;
const REPAIR_MAX_COMMAND_IDS = 20;
const COMMAND_ID_RE = /^[A-Za-z0-9._-]{1,128}$/;

export interface RepairLatch {
  version: string;
  /** Those not yet judged healthy. */
  attempts: number;
  successes: number;
  lastAttemptAt: string | null;
  awaitingVerdict: boolean;
  gaveUp: boolean;
  /** The remote commands that were handled, oldest first. They outlast a version. */
  commandIds: string[];
  pendingCommandId: string | null;
  /** Never stored: the file is there and says nothing. */
  corrupt?: true;
}

export function isCommandId(value: unknown): value is string {
  return typeof value === "string" && COMMAND_ID_RE.test(value);
}

export function corruptLatch(): RepairLatch {
  return { ...freshLatch("", []), gaveUp: true, corrupt: true };
}

export function parseLatch(raw: unknown): RepairLatch | null {
  if (!isJsonObject(raw) || typeof raw.version !== "string" || !raw.version || raw.version.length > 64) return null;
  const commandIds = Array.isArray(raw.commandIds) ? raw.commandIds.filter(isCommandId) : [];
  const fresh = freshLatch(raw.version, commandIds.slice(-REPAIR_MAX_COMMAND_IDS));
  const count = (value: unknown) => Math.max(0, Math.floor(numberOr(value, 0)));
  // An earlier form of the file told of one attempt, and no more.
  if (typeof raw.attempts !== "number") return { ...fresh, attempts: 1, lastAttemptAt: textOr(raw.attemptedAt, null) };
  return {
    ...fresh,
    attempts: count(raw.attempts),
    successes: count(raw.successes),
    lastAttemptAt: textOr(raw.lastAttemptAt, null),
    awaitingVerdict: raw.awaitingVerdict === true,
    gaveUp: raw.gaveUp === true,
    pendingCommandId: isCommandId(raw.pendingCommandId) ? raw.pendingCommandId : null,
  };
}

/** Why no repair may begin; null when one may. */
export function latchVerdict(
  latch: RepairLatch | null,
  version: string,
  now: number,
  force = false,
): DeclineReason | null {
  if (force || !latch) return null;
  if (latch.corrupt) return "latch_corrupt";
  if (latch.version !== version) return null;
  if (latch.gaveUp) return "latch_gave_up";
  if (latch.awaitingVerdict) return "latch_awaiting_verdict";
  if (latch.attempts >= 1) return "latch_already_attempted";
  if (latch.successes >= REPAIR_MAX_SUCCESSES_PER_VERSION) return "latch_success_cap";
  return msSince(Date.parse(latch.lastAttemptAt ?? ""), now) < REPAIR_WINDOW_MS ? "latch_within_24h" : null;
}

/** Remembering a command doesn't lift a corrupt latch's ban. */
export function withCommandId(latch: RepairLatch | null, version: string, id: string): RepairLatch {
  const own = latchOf(latch, version);
  const commandIds = [...own.commandIds, id].slice(-REPAIR_MAX_COMMAND_IDS);
  return { ...own, gaveUp: own.gaveUp || latch?.corrupt === true, commandIds };
}

export function recordAttempt(
  latch: RepairLatch | null,
  version: string,
  now: number,
  pendingCommandId: string | null = null,
): RepairLatch {
  const own = latchOf(latch, version);
  const lastAttemptAt = new Date(now).toISOString();
  return { ...own, attempts: own.attempts + 1, lastAttemptAt, awaitingVerdict: true, gaveUp: false, pendingCommandId };
}

/** An installer that didn't start is no attempt, but the day's rest runs from it. */
export function recordSpawnFailure(prior: RepairLatch | null, version: string, now: number): RepairLatch {
  return { ...judged(latchOf(prior, version)), lastAttemptAt: new Date(now).toISOString() };
}

/** What a launch probe makes of an attempt that awaits its verdict; null when the latch stays as it is. */
export function reconcileLatchAfterProbe(
  latch: RepairLatch | null,
  version: string,
  verdict: ProbeVerdict,
): { latch: RepairLatch; incident?: "runtime_repair_succeeded" | "runtime_repair_failed" } | null {
  if (!latch?.awaitingVerdict) return null;
  if (latch.version !== version) return { latch: judged(latch) };
  const kind = probeVerdictKind(verdict);
  if (kind === "damaged") return { latch: { ...judged(latch), gaveUp: true }, incident: "runtime_repair_failed" };
  if (kind === "unknown") return null;
  const healthy = { ...judged(latch), attempts: 0, successes: latch.successes + 1, gaveUp: false };
  return { latch: healthy, incident: "runtime_repair_succeeded" };
}

function judged(latch: RepairLatch): RepairLatch {
  return { ...latch, awaitingVerdict: false, pendingCommandId: null };
}

function latchOf(latch: RepairLatch | null, version: string): RepairLatch {
  return latch?.version === version ? latch : freshLatch(version, latch?.commandIds ?? []);
}

function freshLatch(version: string, commandIds: string[]): RepairLatch {
  return {
    version,
    attempts: 0,
    successes: 0,
    lastAttemptAt: null,
    awaitingVerdict: false,
    gaveUp: false,
    commandIds,
    pendingCommandId: null,
  };
}
