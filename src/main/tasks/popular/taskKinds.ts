// What kind of work each popular task is, what a person calls it, and how long it may take.
import { humanizeSkillTaskId, isSkillTaskId } from "../../../shared/runs/lane.ts";
import type { PopularTaskId } from "../../../shared/runs/popularTasks.ts";
import { LEDGER_TASK_IDS } from "../../engine/rows/ledgerRows.ts";
import { paramStr, type TaskParams } from "./commandLine/params.ts";

export const SCHEDULE_GRID_TASKS = new Set<PopularTaskId>(["sync-calendar", "find-appointments"]);
export const LEDGER_TASKS = new Set<PopularTaskId>(LEDGER_TASK_IDS);

const READ_TASKS = new Set<PopularTaskId>([
  ...SCHEDULE_GRID_TASKS,
  ...LEDGER_TASKS,
  "find-overdue",
  "find-condition",
  "read-chart",
  "read-record",
  "identity-enrich",
  "chart-write",
]);

const TASK_LABELS: Record<PopularTaskId, string> = {
  "sync-calendar": "syncing today's calendar",
  "find-overdue": "finding overdue recalls",
  "find-condition": "searching for a condition",
  "find-appointments": "finding appointments",
  "write-note": "writing a note",
  "chart-write": "charting clinical findings",
  "open-patient": "opening a patient chart",
  "read-chart": "reading a patient's chart",
  "read-record": "reading a patient's record",
  "identity-enrich": "matching patients to their records",
  "insurance-eligibility": "reading insurance coverage",
  "claim-status": "checking claim status",
  "ledger-read": "reading the account ledger",
  "do-task": "doing what you asked",
  "run-skill": "a taught workflow",
};

const FIFTEEN_MINUTE_TASKS = new Set<PopularTaskId>([...LEDGER_TASKS, "chart-write", "read-chart", "read-record"]);
const TEN_MINUTE_TASKS = new Set<PopularTaskId>(["do-task", "sync-calendar"]);

/** Whether the run brings rows back. That says nothing of what it changes: charting brings rows too. */
export function isReadRun(taskId: PopularTaskId, params: TaskParams): boolean {
  return taskId === "run-skill" ? paramStr(params.skillRiskClass) === "read" : READ_TASKS.has(taskId);
}

/** Whether the engine has leave to change anything. It rehearses without, and a taught workflow may only read. */
export function mayWrite(taskId: PopularTaskId, params: TaskParams): boolean {
  return params.allowWrite === true && (taskId === "chart-write" || !isReadRun(taskId, params));
}

export function humanTaskLabel(taskId: PopularTaskId, params: TaskParams): string {
  return ownLabel(taskId, params) ?? TASK_LABELS[taskId];
}

export function taskTimeoutMs(taskId: PopularTaskId): number {
  return (FIFTEEN_MINUTE_TASKS.has(taskId) ? 15 : TEN_MINUTE_TASKS.has(taskId) ? 10 : 8) * 60_000;
}

function ownLabel(taskId: PopularTaskId, { name, skillLabel, skillTaskId }: TaskParams): string | undefined {
  if (taskId === "do-task") return paramStr(name)?.slice(0, 80);
  if (taskId !== "run-skill") return undefined;
  const skill = paramStr(skillTaskId);
  return paramStr(skillLabel) ?? (isSkillTaskId(skill) ? humanizeSkillTaskId(skill) : undefined);
}
