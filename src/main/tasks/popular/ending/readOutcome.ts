// Everything that a run left, put together: the engine's verdict, its receipt, its rows, and what can't be trusted.
import type { PopularTaskResult } from "../../../../shared/runs/popularTasks.ts";
import { log, messageOf } from "../../../base/log.ts";
import { measureCapture } from "../../../engine/handOff/measureCapture.ts";
import { parseLastJsonObject } from "../../../engine/output/result.ts";
import { type EngineRow, fieldText } from "../../../engine/rows/engineRow.ts";
import { PERHAPS_ANOTHERS, whoseChart } from "../../../engine/rows/record/whoseChart.ts";
import { describeScheduleRefusal } from "../../../engine/rows/schedule/schedulePanes.ts";
import { scheduleRefusalFromCuaJson } from "../../../engine/rows/schedule/scheduleSidecar.ts";
import { ingestCuaReceipt } from "../../receipts/ingest.ts";
import { probePmsVersion } from "../../receipts/pmsVersion.ts";
import { getReceiptStore } from "../../receipts/ReceiptStore.ts";
import { coerceEmptyDay } from "../emptyDay/claim.ts";
import type { EngineEnd } from "../engineRun.ts";
import type { TaskRun } from "../TaskRun.ts";
import { mayWrite, SCHEDULE_GRID_TASKS } from "../taskKinds.ts";
import { readEngineVerdict, silentEngineVerdict } from "./engineVerdict.ts";
import { readTaskRows } from "./taskRows.ts";

/** The result with the engine's own detail. */
export async function readOutcome(run: TaskRun, { output, hwnd }: EngineEnd): Promise<PopularTaskResult> {
  const { taskId } = run.cfg;
  const said = parseLastJsonObject(output.stdout);
  const verdict = said ? readEngineVerdict(said) : silentEngineVerdict(taskId, output);
  // An engine that ran out of its own time has done a part, and says so.
  const brokeOff = !verdict.success && (output.brokeOff || verdict.partial);
  const outcome: PopularTaskResult = {
    ...(said?.receipt != null && (await keepReceipt(run, said.receipt))),
    ...verdict,
    taskId,
    engine: "current",
    ...(output.cancelled && { cancelled: true, cancelReason: output.cancelled }),
    ...(brokeOff && { brokeOff }),
    ...(run.files.rows && rowsOf(run, run.files.rows, verdict.rowCount)),
  };
  return said && SCHEDULE_GRID_TASKS.has(taskId) ? judgeSchedule(run, outcome, said, hwnd) : judgeOwner(run, outcome);
}

/** Nobody may take another patient's chart for that of the one who was asked for. */
export function judgeOwner({ cfg: { taskId }, params }: TaskRun, outcome: PopularTaskResult): PopularTaskResult {
  if (taskId !== "read-chart" && taskId !== "read-record") return outcome;
  const asked = { patNum: fieldText(params.patNum), name: fieldText(params.patient ?? params.patientLabel) };
  const whose = whoseChart(outcome.rows ?? [], asked);
  if (whose === "theirs") return outcome;
  if (whose === "perhaps another's") {
    // Whoever gets the bare rows of a chart has no other place for a warning.
    const isToldHere = taskId === "read-chart" && outcome.success;
    return { ...outcome, perhapsAnothers: true, ...(isToldHere && { detail: PERHAPS_ANOTHERS }) };
  }
  const detail = "The agent opened another patient's chart, so nothing of it was kept.";
  return { ...outcome, rows: [], rowCount: 0, ...(outcome.success && { success: false, detail }) };
}

/** A read whose rows were counted and never came must not pass for an empty day, or an empty chart. */
function rowsOf({ cfg: { taskId }, params }: TaskRun, path: string, engineCount?: number) {
  const read = readTaskRows(taskId, path, engineCount);
  const areLost = read.rows.length === 0 && read.rowCount > 0 && !mayWrite(taskId, params);
  return areLost ? { rows: [], rowCount: 0, partial: true } : read;
}

async function keepReceipt(
  run: TaskRun,
  sent: unknown,
): Promise<Pick<PopularTaskResult, "receiptId" | "skillTaskSignature">> {
  try {
    const receipt = {
      ...ingestCuaReceipt(sent),
      pms_version: await probePmsVersion(run.cfg.pmsId),
      engine: "current" as const,
    };
    await getReceiptStore().save(receipt);
    const { id, job_id, lane, skill_task_signature } = receipt;
    run.engineJobId = job_id.trim() || null;
    if (lane && !run.lane) run.noteLane(lane);
    return { receiptId: id, ...(skill_task_signature !== undefined && { skillTaskSignature: skill_task_signature }) };
  } catch (error) {
    log(`popular:${run.cfg.taskId}`, `receipt ingest/persist failed: ${messageOf(error)}`);
    return { receiptId: null };
  }
}

/** A schedule that the engine couldn't read gives no row at all; one that it calls empty must also look so. */
function judgeSchedule(
  { cfg }: TaskRun,
  outcome: PopularTaskResult,
  said: EngineRow,
  hwnd: EngineEnd["hwnd"],
): PopularTaskResult {
  const refusal = scheduleRefusalFromCuaJson(said, measureCapture(hwnd));
  if (!refusal) {
    const emptyDay = coerceEmptyDay(said.empty_day, outcome);
    return { ...outcome, ...(emptyDay && { emptyDay }) };
  }
  const { reason, captureWidth, downsampleRatio } = refusal;
  const why = `reason=${reason}, captureWidth=${captureWidth ?? "?"}, downsample=${downsampleRatio ?? "?"}`;
  log(`popular:${cfg.taskId}`, `schedule read refused (${why}) — withholding every row`);
  const detail = describeScheduleRefusal(refusal, cfg.displayName);
  return { ...outcome, success: false, detail, rows: [], rowCount: 0, scheduleReadRefusal: refusal };
}
