// The charted teeth among a record's rows, in a form that belongs to no one practice software.
import { isJsonObject } from "../../../../shared/json.ts";
import type { UniversalChartRow } from "../../../../shared/records/recordRows.ts";
import { type EngineRow, fieldText } from "../engineRow.ts";

export const CHART_SECTIONS = ["chart", "odontogram", "tooth_chart"];

const STATUS_WORDS = new Map<string, UniversalChartRow["status"]>([
  ["existing", "existing"],
  ["planned", "planned"],
  ["completed", "completed"],
  ["complete", "completed"],
  ["planned-complete", "completed"],
  ["planned complete", "completed"],
  ["done", "completed"],
]);

/** A chart row that can't be read exactly is counted, and goes nowhere. */
export function partitionUniversalChartRows(rows: unknown[]): {
  chartRows: UniversalChartRow[];
  otherRows: unknown[];
  skippedChartRows: number;
} {
  const written = rows.filter(isChartRow);
  const chartRows = written.flatMap((row) => readChartRow(row) ?? []);
  const otherRows = rows.filter((row) => !isChartRow(row));
  return { chartRows, otherRows, skippedChartRows: written.length - chartRows.length };
}

function isChartRow(row: unknown): row is EngineRow {
  return isJsonObject(row) && CHART_SECTIONS.includes(fieldText(row.section ?? row.sec ?? row.tbl).toLowerCase());
}

function readChartRow(row: EngineRow): UniversalChartRow | null {
  const tooth = fieldText(row.tooth ?? row.tooth_num ?? row.toothNum);
  const status = STATUS_WORDS.get(fieldText(row.status).toLowerCase());
  const label = fieldText(row.label ?? row.descript ?? row.description ?? row.procedure);
  const surfaces = fieldText(row.surfaces ?? row.surface);
  if (!/^[1-8][1-9]$/.test(tooth) || !status || !(label || surfaces)) return null;
  const date = fieldText(row.date ?? row.entry_date ?? row.entryDate);
  const code = fieldText(row.code ?? row.proc_code ?? row.procCode);
  return { tooth, status, label, ...(surfaces && { surfaces }), ...(date && { date }), ...(code && { code }) };
}
