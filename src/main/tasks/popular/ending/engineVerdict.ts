// What the engine said of its own run, or what can be said when it didn't.

import { isJsonObject } from "../../../../shared/json.ts";
import type { PopularTaskId, PopularTaskResult } from "../../../../shared/runs/popularTasks.ts";
import { RAN_TOO_LONG } from "../../../engine/output/sentences.ts";
import { type EngineRow, fieldText } from "../../../engine/rows/engineRow.ts";
import type { CuaRunResult } from "../../../engine/run/command.ts";
import { coerceSkillTaskSignature } from "../../receipts/coerce.ts";

type EngineVerdict = Omit<PopularTaskResult, "taskId">;

const OLD_ENGINE = /invalid choice: '(?:chart-write|run-skill|do-task)'/;

export function readEngineVerdict(said: EngineRow): EngineVerdict {
  const { mode, rows_count, expected_date, observed_date_label, date_verified } = said;
  const detail = fieldText(said.detail);
  const skill = coerceSkill(said.skill);
  return {
    success: Boolean(said.success),
    detail,
    partial: Boolean(said.partial) || /\[partial/i.test(detail),
    ...(typeof mode === "string" && { mode }),
    ...(said.refusal_code === "skill_absent" && { refusal_code: said.refusal_code }),
    ...("skill_task_signature" in said && { skillTaskSignature: coerceSkillTaskSignature(said.skill_task_signature) }),
    ...(typeof rows_count === "number" && Number.isFinite(rows_count) && { rowCount: rows_count }),
    ...(typeof expected_date === "string" && { expectedDate: expected_date }),
    ...(typeof observed_date_label === "string" && { observedDateLabel: observed_date_label }),
    ...(typeof date_verified === "boolean" && { dateVerified: date_verified }),
    ...(skill !== undefined && { skill }),
  };
}

export function silentEngineVerdict(
  taskId: PopularTaskId,
  { timedOut, stderr }: Pick<CuaRunResult, "timedOut" | "stderr">,
): EngineVerdict {
  if (timedOut) return { success: false, partial: true, detail: RAN_TOO_LONG };
  return { success: false, partial: false, detail: OLD_ENGINE.test(stderr) ? updateNeeded(taskId) : noResult(stderr) };
}

function updateNeeded(taskId: PopularTaskId): string {
  const needs: Partial<Record<PopularTaskId, string>> = {
    "run-skill": "(0.3.59+) to run taught workflows",
    "do-task": "(0.3.78+) to do this on screen",
  };
  const need = needs[taskId] ?? "(0.3.16+) for chart push";
  return `PMS engine update required ${need} — it should update itself within the hour; try again after.`;
}

function noResult(stderr: string): string {
  const lines = stderr.split("\n").map((line) => line.trim());
  const tail = lines.filter(Boolean).slice(-3).join(" · ").slice(0, 500);
  return `the task did not report a result${tail && ` — engine output: ${tail}`}`;
}

function coerceSkill(value: unknown): PopularTaskResult["skill"] {
  if (value === null) return null;
  if (!isJsonObject(value)) return undefined;
  const version = Number(fieldText(value.version));
  return {
    trust: fieldText(value.trust),
    version: Number.isFinite(version) ? version : 0,
    task_signature: fieldText(value.task_signature),
  };
}
