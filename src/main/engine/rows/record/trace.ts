// Why a record read went as it did, for support: counts, flags and fixed words, and nothing of the patient.
import type { PatientIdentity } from "../../../../shared/records/record.ts";
import type { RecordPartialRule, RecordReadTrace } from "../../../../shared/records/recordRows.ts";
import { NO_ROWS, type RecordRowSummary } from "./recordRows.ts";

export type RecordIdentityTrace = ReturnType<typeof identityTraceFields>;

/**
 * The demographics are reduced to yes or no and the keys to a count and their distinct kinds, so
 * no name, date or number gets through. Two keys of one kind give `keys` 2 and a single entry in
 * `kinds`. A field that is missing or holds only spaces counts as absent.
 */
export function identityTraceFields({ tier, keys, demographics }: PatientIdentity, source: string) {
  return {
    source,
    tier,
    keys: keys.length,
    kinds: [...new Set(keys.map(({ kind }) => kind))],
    dob: Boolean(demographics?.dateOfBirth?.trim()),
    phone: Boolean(demographics?.phone?.trim()),
    postal: Boolean(demographics?.postalCode?.trim()),
  };
}

/**
 * A missing `success` counts as a failure, so `{}` with nothing skipped still gives "run-failed".
 * The rules keep the order written here, and several can hold at once.
 */
export function recordPartialRules(
  { success, partial }: { success?: boolean; partial?: boolean },
  { chartSkipped, proseSkipped }: RecordRowSummary,
): RecordPartialRule[] {
  const rules = [
    !success && "run-failed",
    partial && "run-partial",
    chartSkipped > 0 && "chart-rows-skipped",
    proseSkipped > 0 && "prose-rows-skipped",
  ] as const;
  // A rule that doesn't apply is false, or undefined when `partial` is missing; either becomes an
  // empty array, which flatMap drops.
  return rules.flatMap((rule) => rule || []);
}

type RecordFailureClass = "cancelled" | "hung" | "busy" | "refused" | "pms-closed" | "failed";

/** By the sentences of the adapters and of the runner. */
export function classifyRecordFailure(failure: { detail: string; refusalCode?: string }): RecordFailureClass {
  // The order of the tests decides when a sentence fits several. One that says both "busy" and
  // "not open" is "busy", and a `refusalCode` counts only after "hung" and "busy" are ruled out.
  // "cancelled" is never given from here.
  const { detail, refusalCode } = failure;
  if (/not responding/i.test(detail)) return "hung";
  if (/already running|another automation|busy|in progress/i.test(detail)) return "busy";
  const refused = /has not learned|only while someone is watching|cannot run .* unattended|refus/i;
  if (refusalCode || refused.test(detail)) return "refused";
  const closed = /isn't running|is not running|isn't open|not open|no .* tab found|closed/i;
  return closed.test(detail) ? "pms-closed" : "failed";
}

/** What was known before the engine was asked. */
export interface RecordReadStart {
  adapter: string;
  attended: boolean;
  open: boolean;
  capability: string;
  /** The engine can do it without a skill, while a person watches. */
  knowledgeLane: boolean;
  trust?: string;
  proven: boolean;
  identity: RecordIdentityTrace;
}

export interface RecordReadEnd {
  outcome: "refused" | "error" | "cancelled" | "no-rows" | "envelope";
  reason?: RecordFailureClass;
  success?: boolean;
  partial?: boolean;
  rules?: RecordPartialRule[];
  summary?: RecordRowSummary;
  paneIdentity?: string;
}

/**
 * Every journal row has the same columns: a read that ended without a summary gets the zero counts
 * of `NO_ROWS`, and a missing reason or pane identity is written as null. A `runId` that isn't
 * "run_" and 1 to 80 word characters becomes null too. The duration is rounded and never negative:
 * 1234.6 gives 1235, and -5 gives 0.
 */
export function buildRecordJournalRow(
  { adapter, attended, open, capability, knowledgeLane, identity }: RecordReadStart,
  { outcome, reason, success = false, partial = false, rules = [], summary = NO_ROWS, paneIdentity }: RecordReadEnd,
  { runId, durationMs }: { runId?: string; durationMs: number },
) {
  // The summary's `identity` is a number of rows, so it is renamed to keep it apart from the
  // identity the read started with. The other counts are spread into the row under their own
  // names; one that shared a name with an earlier column would overwrite it.
  const { identity: identityRows, ...counts } = summary;
  return {
    kind: "record",
    ts: new Date().toISOString(),
    runId: runId && /^run_\w{1,80}$/.test(runId) ? runId : null,
    adapter,
    attended,
    gate: open ? "open" : "refused",
    capability,
    knowledgeLane,
    identitySource: identity.source,
    identityTier: identity.tier,
    identityKeys: identity.keys,
    identityKinds: identity.kinds,
    dob: identity.dob,
    phone: identity.phone,
    postal: identity.postal,
    outcome,
    reason: reason ?? null,
    success,
    partial,
    rules,
    ...counts,
    identityRows,
    paneIdentity: paneIdentity ?? null,
    durationMs: Math.max(0, Math.round(durationMs)),
  };
}

export function buildRecordReadTrace(read: {
  runId?: string;
  identitySource: string;
  paneIdentity?: string;
  sawWholeChart?: boolean;
  rules: RecordPartialRule[];
  summary: RecordRowSummary;
}): RecordReadTrace {
  // Optional fields are left out, not written as undefined, so `sawWholeChart: false` looks the
  // same as not knowing. The perio counts come as a pair when either is above zero: none read and
  // two dropped still shows both.
  const { runId, identitySource, paneIdentity, sawWholeChart, rules, summary } = read;
  const { perio: perioRows, perioDropped } = summary;
  return {
    ...(runId && { runId }),
    identitySource,
    ...(paneIdentity && { paneIdentity }),
    ...(sawWholeChart && { sawWholeChart }),
    partialRules: rules,
    rows: summary.rows,
    chartRows: summary.chart,
    proseRows: summary.encounters + summary.meds + summary.labs + summary.problems,
    skippedRows: summary.chartSkipped + summary.proseSkipped,
    ...(perioRows + perioDropped > 0 && { perioRows, perioDropped }),
  };
}
