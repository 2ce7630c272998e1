// What a record read says under the tag "[record]". The main log keeps these lines, so none holds a word from the screen.
import type { RecordPartialRule } from "../../../../shared/records/recordRows.ts";
import type { PaneIdentityTrace } from "./paneIdentity.ts";
import type { RecordRowSummary } from "./recordRows.ts";
import type { RecordIdentityTrace, RecordReadStart } from "./trace.ts";

export function formatRecordGateLine(start: RecordReadStart): string {
  const { attended, capability, knowledgeLane, open, trust = "none", proven } = start;
  return line("gate", { attended, capability, knowledge_lane: knowledgeLane, open, trust, proven });
}

/**
 * `kinds` replaces the array that the spread brings in, because `line` takes only plain values. It
 * keeps the array's place in the line.
 */
export function formatRecordIdentityLine(
  identity: RecordIdentityTrace,
  { keyKind, patientIdArg }: { keyKind: "pms-id" | "name"; patientIdArg: boolean },
): string {
  const kinds = identity.kinds.join() || "-";
  return line("identity", { ...identity, kinds, asked_by: keyKind, patient_id_arg: patientIdArg });
}

export function formatRecordSpawnEndLine(end: {
  exitCode: number | null;
  signal: string | null;
  timedOut: boolean;
  cancelled: boolean;
}): string {
  const { exitCode, signal, timedOut, cancelled } = end;
  // `??` keeps an exit code of 0, which `||` would turn into "none". A null code or signal is
  // written as "none", and SIGTERM as "sigterm".
  const how = { exit: exitCode ?? "none", signal: signal?.toLowerCase() ?? "none" };
  return line("spawn_end", { ...how, timed_out: timedOut, cancelled });
}

/**
 * The fields come out in the order they are put together here: what the pane showed, then the
 * echoes, then what was decided and why.
 */
export function formatPaneIdentityLine(trace: PaneIdentityTrace): string {
  const { rows, openedFrom, name, phone, postal, dob, age, echo, timeEcho, colEcho, provenance, used, why } = trace;
  const shown = { name, phone, postal, dob, age };
  const echoes = { echo, time_echo: timeEcho, col_echo: colEcho };
  return line("pane_identity", { rows, opened_from: openedFrom, ...shown, ...echoes, provenance, used, why });
}

interface RecordResult {
  /** In the run's own journal it goes without saying. */
  runId?: string;
  at: "journal" | "return";
  success?: boolean;
  partial?: boolean;
  cancelled?: boolean;
  rules: RecordPartialRule[];
}

export function formatRecordResultLine(summary: RecordRowSummary, result: RecordResult): string {
  const { runId, at, success = false, partial = false, cancelled = false, rules } = result;
  // The keys of the summary become snake case, as `chartSkipped` becomes `chart_skipped`. Only the
  // first capital is replaced, which is enough while no key has more than one.
  const counts = Object.entries(summary).map(([key, n]) => [key.replace(/[A-Z]/, "_$&").toLowerCase(), n]);
  const verdict = { runId, from: "tarnel", at, success, partial, cancelled };
  // A count added to `summarizeRecordRows` shows up here by itself. It must not share a name with
  // a field of the verdict, which it would replace.
  return line("result", { ...verdict, ...Object.fromEntries(counts), rules: rules.join() || "none" });
}

/**
 * Booleans are written as 1 or 0, and undefined fields are left out: "gate" with `open: true` and
 * `trust: undefined` gives "gate open=1". Callers rely on this to leave out a `runId` they don't
 * have.
 */
function line(what: string, fields: Record<string, string | number | boolean | undefined>): string {
  const pairs = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => `${key}=${typeof value === "boolean" ? Number(value) : value}`);
  return [what, ...pairs].join(" ");
}
