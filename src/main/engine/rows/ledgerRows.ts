import { isJsonObject } from "../../../shared/json.ts";
import type { PopularTaskId } from "../../../shared/runs/popularTasks.ts";

/** The tasks whose rows are about insurance, claims and accounts. */
export const LEDGER_TASK_IDS = [
  "insurance-eligibility",
  "claim-status",
  "ledger-read",
] as const satisfies PopularTaskId[];

export const LEDGER_ROW_TBLS = [
  "patplan",
  "benefit",
  "insverify",
  "insurance_screen",
  "claim",
  "claimproc",
  "etrans",
  "era",
  "balance",
  "aging",
  "transaction",
] as const;
type LedgerRowTbl = (typeof LEDGER_ROW_TBLS)[number];

interface LedgerRow {
  tbl: LedgerRowTbl;
  panel?: string;
  [field: string]: string | number | boolean | null | undefined;
}

export interface LedgerRowSet {
  rows: LedgerRow[];
  dropped: number;
  /** How many rows were kept of each kind. */
  tbls: Record<string, number>;
  /** How many rows were dropped, by the kind they named. */
  droppedTbls: Record<string, number>;
}

const TBL_KEYS = ["tbl", "table", "TBL"];
const BLANK_TOKENS = ["", "-", "—", "–", "null"];

export function isLedgerRowTbl(value: unknown): value is LedgerRowTbl {
  return LEDGER_ROW_TBLS.some((tbl) => tbl === value);
}

/** Keeps the ledger rows of what the engine read, with their values tidied, and counts what was left out. */
export function normalizeCuaLedgerRows(rows: unknown[]): LedgerRowSet {
  const kept: LedgerRow[] = [];
  const tbls = new Map<string, number>();
  const droppedTbls = new Map<string, number>();
  for (const row of rows) {
    const tbl = tableKind(row);
    if (isJsonObject(row) && isLedgerRowTbl(tbl)) {
      kept.push(ledgerRow(tbl, row));
      count(tbls, tbl);
    } else {
      count(droppedTbls, tbl);
    }
  }
  return {
    rows: kept,
    dropped: rows.length - kept.length,
    tbls: Object.fromEntries(tbls),
    droppedTbls: Object.fromEntries(droppedTbls),
  };
}

function count(counts: Map<string, number>, key: string): void {
  counts.set(key, (counts.get(key) ?? 0) + 1);
}

function tableKind(row: unknown): string {
  if (!isJsonObject(row)) return "(malformed)";
  const named = row.tbl ?? row.table ?? row.TBL;
  return (typeof named === "string" && named.trim().toLowerCase()) || "(missing)";
}

function ledgerRow(tbl: LedgerRowTbl, row: Record<string, unknown>): LedgerRow {
  const fields = new Map<string, LedgerRow[string]>();
  for (const [rawKey, raw] of Object.entries(row)) {
    const key = rawKey.trim();
    const value = key === "panel" ? panelName(raw) : ledgerValue(raw);
    if (key !== "" && !TBL_KEYS.includes(key) && value !== undefined) fields.set(key, value);
  }
  return { tbl, ...Object.fromEntries(fields) };
}

function panelName(value: unknown): string | undefined {
  return (typeof value === "string" && value.trim()) || undefined;
}

function ledgerValue(value: unknown): LedgerRow[string] {
  if (value === null || value === undefined) return null;
  if (typeof value === "string") return BLANK_TOKENS.includes(value.trim().toLowerCase()) ? null : value.trim();
  if (typeof value === "number") return Number.isFinite(value) ? value : null;
  return typeof value === "boolean" ? value : undefined;
}
