// The columns of a row that stands for a row of Open Dental's own tables. The engine spells their names in several ways.
import { type EngineRow, fieldText } from "../engineRow.ts";

/** The first of the columns that is there, even when it is empty. */
export function columnText(row: EngineRow, ...names: string[]): string {
  return fieldText(columnValue(row, ...names));
}

/** Null when the column is empty or holds no number. */
export function columnNumber(row: EngineRow, ...names: string[]): number | null {
  const text = columnText(row, ...names);
  return text !== "" && Number.isFinite(Number(text)) ? Number(text) : null;
}

export function columnValue(row: EngineRow, ...names: string[]): unknown {
  return names.map((name) => row[name]).find((value) => value != null);
}
