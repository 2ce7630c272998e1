// One patient's record from a described practice software: whether it may be read, what it holds, and whose it is.
import type { AppointmentBlock, RecordReadOptions } from "../../../shared/records/adapter.ts";
import type { PatientIdentity, RecordRead } from "../../../shared/records/record.ts";
import type { PopularTaskOptions, PopularTaskResult } from "../../../shared/runs/popularTasks.ts";
import { messageOf } from "../../base/log.ts";
import { fieldText } from "../../engine/rows/engineRow.ts";
import { paneIdentityFromRow } from "../../engine/rows/record/paneIdentity.ts";
import { buildProseRecordRead } from "../../engine/rows/record/proseRows.ts";
import { NO_ROWS, sortRecordRows, summarizeRecordRows } from "../../engine/rows/record/recordRows.ts";
import {
  buildRecordReadTrace,
  classifyRecordFailure,
  identityTraceFields,
  recordPartialRules,
} from "../../engine/rows/record/trace.ts";
import type { TaskParams } from "../../tasks/popular/commandLine/params.ts";
import { chartReadStopped, withOwnerWarning } from "../patientRead.ts";
import type { UniversalPmsDescriptor } from "./descriptors.ts";
import { facetVerdict } from "./facets.ts";
import { notLearned } from "./gates.ts";
import type { AskedPatient } from "./IdentityCache.ts";
import { RecordAccount } from "./RecordAccount.ts";

interface RecordRequest extends RecordReadOptions {
  pms: UniversalPmsDescriptor;
  asked: AskedPatient;
  /** Whether records may be read while nobody watches. */
  available: boolean;
  run(params: TaskParams, options: PopularTaskOptions): Promise<PopularTaskResult>;
}

type JudgedRows = ReturnType<typeof judgeRows>;

/** Rejects as its run does, and when that was stopped. */
export async function readRecord(request: RecordRequest): Promise<RecordRead> {
  const { pms, asked } = request;
  const { open, account } = passGate(request);
  if (!open) {
    account.close({ outcome: "refused", reason: "refused" });
    const partialNote = notLearned(pms, "record reads");
    return buildProseRecordRead(asked.identity, "vision", [], { partial: true, partialNote });
  }

  const result = await runRead(request, account);
  if (result.cancelled) {
    account.close({ outcome: "cancelled", reason: "cancelled" });
    throw chartReadStopped(result);
  }
  const { success, rows = [] } = result;
  if (!success && rows.length === 0) return emptyRecord(asked, result, account);
  return fullRecord(asked, result, judgeRows(request, rows), account);
}

/** What a record must say of a run that fell short. */
export function shortfallOf({ success, partial, detail }: PopularTaskResult): {
  partial: boolean;
  partialNote?: string;
} {
  if (!success) return { partial: true, partialNote: detail || "The record read did not complete." };
  return { partial, ...(partial && detail && { partialNote: detail }) };
}

function passGate({ pms, asked, available, attended }: RecordRequest): { open: boolean; account: RecordAccount } {
  const { capability, attendedKnowledge: knowledgeLane, skillTrust: trust, proven } = facetVerdict(pms, "record");
  const open = attended ? capability !== "absent" || knowledgeLane : available;
  const gate = { attended: attended === true, open, capability, knowledgeLane, trust, proven };
  const start = { ...gate, adapter: pms.adapterId, identity: identityTraceFields(asked.identity, asked.source) };
  return { open, account: new RecordAccount(start, asked.params.patientId !== undefined) };
}

async function runRead(request: RecordRequest, account: RecordAccount): Promise<PopularTaskResult> {
  const { date: appointmentDate, time: appointmentTime, column: appointmentColumn } = blockOf(request) ?? {};
  try {
    return await request.run(
      { ...request.asked.params, appointmentDate, appointmentTime, appointmentColumn },
      { attended: request.attended, trace: account.runTrace((rows) => judgeRows(request, rows)) },
    );
  } catch (error) {
    account.close({ outcome: "error", reason: classifyRecordFailure({ detail: messageOf(error) }) });
    throw error;
  }
}

function blockOf({ appointment }: RecordRequest): AppointmentBlock | null {
  if (!appointment) return null;
  return {
    date: appointment.date?.trim().match(/^\d{4}-\d{2}-\d{2}$/)?.[0],
    time: appointment.time?.trim().slice(0, 20),
    column: appointment.column?.trim().slice(0, 80),
  };
}

function judgeRows(request: RecordRequest, rows: unknown[]) {
  const dialect = { universalRows: request.pms.dentalDialect === "universal-rows" };
  const { pane: paneRows, ...sorted } = sortRecordRows(rows, dialect);
  const wanted = { requestedName: request.asked.params.patient, block: blockOf(request) };
  const { identity: onPane, trace: pane } = paneIdentityFromRow(paneRows, wanted);
  // An engine that doesn't count its screens is believed.
  const isOpened = fieldText(paneRows.provenanceRow?.chart_screens) !== "0";
  return { ...sorted, onPane, pane, isOpened, summary: summarizeRecordRows(rows, dialect) };
}

function emptyRecord(asked: AskedPatient, result: PopularTaskResult, account: RecordAccount): RecordRead {
  const counted = { summary: NO_ROWS, rules: recordPartialRules(result, NO_ROWS) };
  const reason = classifyRecordFailure({ detail: result.detail, refusalCode: result.refusal_code });
  account.close({ outcome: "no-rows", reason, partial: true, ...counted });
  return {
    ...buildProseRecordRead(asked.identity, "vision", [], shortfallOf(result)),
    trace: buildRecordReadTrace({ runId: account.runId, identitySource: asked.source, ...counted }),
  };
}

/** A pane that the gate refused withholds no row: the record is then only as sure as what was asked for. */
function fullRecord(asked: AskedPatient, result: PopularTaskResult, rows: JudgedRows, account: RecordAccount) {
  const isOutranked = rows.onPane !== null && hasPmsId(asked.identity);
  const pane = isOutranked ? { ...rows.pane, used: false, why: "stronger-identity" } : rows.pane;
  account.notePane(pane);
  const read = withOwnerWarning(recordOf((pane.used && rows.onPane) || asked.identity, result, rows), result);
  const { summary } = rows;
  const counted = { summary, rules: recordPartialRules(result, summary), paneIdentity: pane.why ?? "used" };
  account.close({ outcome: "envelope", success: result.success, partial: read.partial, ...counted });
  const identitySource = pane.used ? "pane" : asked.source;
  // Whoever was asked for by a number has no name to find on it.
  const isNamed = pane.rows === 1 && pane.echo !== "none";
  const areRowsLost = (result.rowCount ?? 0) > (result.rows?.length ?? 0);
  const sawWholeChart = isNamed && rows.isOpened && !areRowsLost;
  return { ...read, trace: buildRecordReadTrace({ runId: account.runId, identitySource, sawWholeChart, ...counted }) };
}

function recordOf(identity: PatientIdentity, result: PopularTaskResult, rows: JudgedRows): RecordRead {
  const { chartRows: dentalRows, skippedChartRows } = rows.chart;
  const { perioRows, dropped: perioRowsDropped } = rows.perio;
  const skipped = skippedChartRows > 0 && { partialNote: `${skippedChartRows} chart row(s) could not be read.` };
  const shortfall = { ...skipped, ...shortfallOf(result), ...(skipped && { partial: true }) };
  const read = buildProseRecordRead(identity, "vision", rows.prose, shortfall);
  const [hasChart, hasPerio] = [dentalRows.length > 0, perioRows.length > 0];
  return {
    ...read,
    sections: {
      ...read.sections,
      ...(hasChart && { dentalRows }),
      ...(hasPerio && { perioRows }),
      ...((hasChart || hasPerio) && { dentalDialect: "universal-rows" }),
      ...(perioRowsDropped > 0 && { perioRowsDropped }),
    },
    available: { ...read.available, ...(hasChart && { chart: true }), ...(hasPerio && { perio: true }) },
  };
}

function hasPmsId({ tier }: PatientIdentity): boolean {
  return tier === "pms-id" || tier === "pms-id-dom";
}
