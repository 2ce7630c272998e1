// The one row in which the engine says how much of a chart it was to read, and how much it did.

import { isJsonObject } from "../../../../shared/json.ts";
import type { ChartScopeSummary } from "../../../../shared/records/record.ts";
import { type EngineRow, fieldText } from "../engineRow.ts";
import { columnNumber, columnText, columnValue } from "./columns.ts";

const CHART_SCOPE_ROW_TBL = "chart_scope";
const CHART_SCOPE_ROW_SECTION = "scope";
const MAX_COUNT = 100_000;

/** The rows of data, and the last summary that makes sense. */
export function partitionChartScopeRows<Row>(rows: Row[]): { rows: Row[]; scope: ChartScopeSummary | null } {
  return {
    rows: rows.filter((row) => !isChartScopeRow(row)),
    scope: rows.map(chartScopeSummaryFromRow).findLast(Boolean) ?? null,
  };
}

export function isChartScopeRow(row: unknown): row is EngineRow {
  if (!isJsonObject(row)) return false;
  const says = (value: unknown, word: string) => fieldText(value).toLowerCase() === word;
  return says(row.tbl, CHART_SCOPE_ROW_TBL) || says(row.section, CHART_SCOPE_ROW_SECTION);
}

export function chartScopeSummaryFromRow(row: unknown): ChartScopeSummary | null {
  if (!isChartScopeRow(row)) return null;
  const count = (max: number, ...names: string[]) => {
    const n = columnNumber(row, ...names) ?? 0;
    return Number.isInteger(n) && n >= 0 && n <= max ? n : 0;
  };
  const cutoff = columnText(row, "cutoff");
  const odontograms = count(10, "odontograms");
  const perioExams = count(20, "perio_exams", "perioExams");
  const notesYears = count(20, "notes_years", "notesYears");
  if (!/^\d{4}-\d{2}-\d{2}$/.test(cutoff) || !odontograms || !perioExams || !notesYears) return null;
  const olderMore = columnValue(row, "older_more", "olderMore");
  return {
    odontograms,
    perioExams,
    notesYears,
    cutoff,
    chartItemsRead: count(MAX_COUNT, "chart_items_read", "chartItemsRead"),
    perioRead: count(MAX_COUNT, "perio_read", "perioRead"),
    entriesRead: count(MAX_COUNT, "entries_read", "entriesRead"),
    perioSkipped: count(MAX_COUNT, "perio_skipped", "perioSkipped"),
    odontogramsSkipped: count(MAX_COUNT, "odontograms_skipped", "odontogramsSkipped"),
    entriesSkipped: count(MAX_COUNT, "entries_skipped", "entriesSkipped"),
    olderMore: olderMore === true || (typeof olderMore === "string" && /^(true|1)$/i.test(olderMore.trim())),
  };
}
