import type { ChildProcess } from "node:child_process";
import { join } from "node:path";
import { isJsonObject, numberOr } from "../../shared/json.ts";
import { CUACancelledError, CUAFailureError } from "./errors.ts";
import { parseLastJsonObject, parseWholeJsonObject } from "./output/result.ts";
import { RAN_TOO_LONG } from "./output/sentences.ts";
import { type CuaRunOptions, runCUACommand, runCUAWork } from "./run/command.ts";

/** What a chart walk left. */
export interface ExportResult {
  success: boolean;
  output_path: string | null;
  file_size_bytes: number;
  detail: string;
  /** The engine's account of the walk: `escalation_reason` and `escalation_action_desc` say where it gave up. */
  summary: Record<string, unknown> | null;
  /** The program itself ended the run. */
  cancelled?: true;
}

export interface ChartWalk extends Pick<CuaRunOptions, "envOverride" | "onStderrLine" | "onRunFailureReport"> {
  pmsId: string;
  pmsVersion: string;
  outputPath: string;
  focusHwnd?: string;
  timeoutMs: number;
  onChildSpawned?: (child: ChildProcess) => void;
}

/** Walks today's appointments on screen; the charts and the schedule are in the output files. */
export async function runImportTodaysChartsWorkflow(walk: ChartWalk): Promise<ExportResult> {
  const { pmsId, pmsVersion, outputPath, focusHwnd, ...options } = walk;
  const workflow = "import-todays-charts";
  const args = [workflow, "--pms", pmsId, "--pms-version", pmsVersion, "--output", outputPath, ...focusArgs(focusHwnd)];
  const run = await runCUACommand(args, { ...options, watchtower: { task: workflow, pmsId, lane: "chart_walk" } });
  const result = parseWholeJsonObject(run.stdout);
  if (!result && !run.cancelled) {
    throw run.signal ? new CUACancelledError(workflow, run.signal) : new CUAFailureError(workflow, run);
  }
  const summary = result?.summary;
  return {
    success: result?.success === true,
    output_path: textOrNull(result?.output_path),
    file_size_bytes: numberOr(result?.file_size_bytes, 0),
    detail: textOrNull(result?.detail) ?? "",
    summary: isJsonObject(summary) ? summary : null,
    ...(run.cancelled && { cancelled: true }),
  };
}

export interface ChartOdontogramResult {
  success: boolean;
  attempted: number;
  completed: number;
  items: unknown[];
  error?: string;
  /** More may stand in the chart than was counted. */
  brokeOff?: true;
  /** The program itself ended the run. */
  cancelled?: true;
}

/** Writes charted findings into Open Dental on screen, from a plan file. */
export async function runChartOdontogramWorkflow(
  write: Pick<CuaRunOptions, "envOverride" | "onStderrLine" | "onChildSpawned"> & {
    planPath: string;
    pmsVersion: string;
    focusHwnd?: string;
    timeoutMs: number;
  },
): Promise<ChartOdontogramResult> {
  const { planPath, pmsVersion, focusHwnd, ...options } = write;
  const workflow = "chart-odontogram";
  const pms = ["--pms", "opendental", "--pms-version", pmsVersion];
  const run = await runCUAWork([workflow, ...pms, "--plan-file", planPath, "--allow-write", ...focusArgs(focusHwnd)], {
    ...options,
    watchtower: { task: workflow, pmsId: "opendental", lane: "od_write" },
  });
  const silence = run.timedOut ? RAN_TOO_LONG : "charting did not report a result";
  const result = parseLastJsonObject(run.stdout) ?? { error: silence };
  const error = textOrNull(result.error);
  return {
    success: result.success === true,
    attempted: numberOr(result.attempted, 0),
    completed: numberOr(result.completed, 0),
    items: Array.isArray(result.items) ? result.items : [],
    ...(error && { error }),
    ...(run.brokeOff && { brokeOff: true }),
    ...(run.cancelled && { cancelled: true }),
  };
}

/** Where a run writes its rows. */
export function chartsJsonlPath(folder: string, prefix: string): string {
  return join(folder, `${prefix}_${Date.now()}.jsonl`);
}

/** Where a chart walk leaves the day's schedule beside its rows. */
export function scheduleSidecarPath(jsonlPath: string): string {
  return `${jsonlPath}.schedule.json`;
}

export function focusArgs(hwnd: string | null | undefined): string[] {
  return hwnd ? ["--focus-hwnd", hwnd] : [];
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" && value ? value : null;
}
