// What a record that was read from the screen holds, whichever practice software showed it.

/** One charted item. Surfaces and date are as the screen shows them. */
export interface UniversalChartRow {
  /** In FDI's two digits. */
  tooth: string;
  status: "existing" | "planned" | "completed";
  /** May be empty where there are surfaces. */
  label: string;
  surfaces?: string;
  date?: string;
  code?: string;
}

export const PERIO_ROW_SITES = ["mb", "b", "db", "ml", "l", "dl"] as const;

export type PerioSite = (typeof PERIO_ROW_SITES)[number];

/** One tooth of one exam. Null is what was not recorded; an empty list says that there was none. */
export interface UniversalPerioRow {
  /** "YYYY-MM-DD" */
  examDate: string;
  /** In FDI's two digits. */
  tooth: string;
  /** In whole millimetres. */
  depths: Record<PerioSite, number | null>;
  bleeding: PerioSite[] | null;
  suppuration: PerioSite[] | null;
}

/** Each entry is a row as the engine wrote it. A list without entries is left out. */
export type ProseSections = Partial<Record<"encounters" | "meds" | "labs" | "problems", Record<string, unknown>[]>>;

export type RecordPartialRule = "run-failed" | "run-partial" | "chart-rows-skipped" | "prose-rows-skipped";

/** How a read went, without anything of the patient. */
export interface RecordReadTrace {
  runId?: string;
  identitySource: string;
  /** "used", or why the pane on screen was not taken for the record's identity. */
  paneIdentity?: string;
  /** One pane was seen, whose name could be compared with the one asked for, its chart was opened, and no row got lost. */
  sawWholeChart?: true;
  partialRules: RecordPartialRule[];
  rows: number;
  chartRows: number;
  proseRows: number;
  skippedRows: number;
  perioRows?: number;
  perioDropped?: number;
}
