// How much of a chart's history a read brings back, and how the person is told.

import { isJsonObject } from "../../../../shared/json.ts";
import type { PopularTaskId } from "../../../../shared/runs/popularTasks.ts";
import { paramStr, type TaskParams } from "./params.ts";

export interface ChartScope {
  odontograms: number;
  perioExams: number;
  notesYears: number;
}

export const CHART_SCOPE_TASKS = new Set<PopularTaskId>(["read-chart", "read-record"]);

const CHART_SCOPE_DEFAULTS: ChartScope = { odontograms: 1, perioExams: 3, notesYears: 2 };
const CHART_SCOPE_MAX: ChartScope = { odontograms: 3, perioExams: 10, notesYears: 10 };

const SPANS = ["last year", "last two years", "last three years"];
const HONORIFIC = /^(?:mr|mrs|ms|miss|mx|dr|mme|mlle|m)\.?$/i;
const MAX_SURNAME_LENGTH = 40;

/** Null for a read without a scope; what is missing or out of bounds takes its default. */
export function resolveChartScope(raw: unknown): ChartScope | null {
  if (raw === undefined || raw === null || raw === false) return null;
  const read = (field: keyof ChartScope) => {
    const n = Number(paramStr(isJsonObject(raw) ? raw[field] : undefined));
    return Number.isInteger(n) && n >= 1 && n <= CHART_SCOPE_MAX[field] ? n : CHART_SCOPE_DEFAULTS[field];
  };
  return { odontograms: read("odontograms"), perioExams: read("perioExams"), notesYears: read("notesYears") };
}

/** "reading Doe's chart (last two years)"; null for any other task, and for a read without a scope. */
export function chartReadTaskLabel(
  taskId: PopularTaskId,
  params: TaskParams,
  { withName = false } = {},
): string | null {
  const scope = CHART_SCOPE_TASKS.has(taskId) ? resolveChartScope(params.chartScope) : null;
  if (!scope) return null;
  const surname = withName ? chartReadSurname(params.patientLabel ?? params.patient) : null;
  return `reading ${surname ?? "a patient"}'s chart (${SPANS[scope.notesYears - 1] ?? `last ${scope.notesYears} years`})`;
}

export function chartReadSurname(raw: unknown): string | null {
  const name = (paramStr(raw) ?? "").replace(/\([^)]*\)|\[[^\]]*\]/g, " ").replace(/\s+/g, " ");
  if (/\d/.test(name)) return null;
  const words = name.split(" ").filter((word) => word !== "" && !HONORIFIC.test(word));
  const surname = (name.includes(",") ? name.split(",")[0] : words.at(-1)) ?? "";
  const letters = /\p{L}(?:.*\p{L})?/u.exec(surname.normalize())?.[0];
  return letters && letters.length <= MAX_SURNAME_LENGTH ? letters : null;
}
