// The two rows in which the engine says whose pane it saw and how it came there, and what each is worth.
import { isJsonObject } from "../../../../shared/json.ts";
import { type EngineRow, fieldText } from "../engineRow.ts";
import { CHART_SECTIONS } from "./chartedTeeth.ts";

const RECORD_IDENTITY_SECTION = "identity";
const RECORD_PROVENANCE_SECTION = "provenance";
const MAX_FIELD_LENGTH = 200;

export interface RecordIdentityPartition {
  /** The first one. */
  identityRow: EngineRow | null;
  identityRows: number;
  /** Chart rows that came before it may be those of whoever was open until then. */
  identityBeforeChart: boolean;
  /** The last one. */
  provenanceRow: EngineRow | null;
  otherRows: unknown[];
}

export type ProvenanceVerdict = "ok" | "unchecked" | "searched" | "mismatch" | "none";

export function partitionRecordIdentityRows(rows: unknown[]): RecordIdentityPartition {
  const inSection = (section: string) => rows.filter(isJsonObject).filter((row) => sectionOf(row) === section);
  const identities = inSection(RECORD_IDENTITY_SECTION);
  const [identityRow = null] = identities;
  const before = identityRow ? rows.slice(0, rows.indexOf(identityRow)) : [];
  return {
    identityRow,
    identityRows: identities.length,
    identityBeforeChart: !before.some((row) => CHART_SECTIONS.includes(sectionOf(row))),
    provenanceRow: inSection(RECORD_PROVENANCE_SECTION).at(-1) ?? null,
    otherRows: rows.filter((row) => ![RECORD_IDENTITY_SECTION, RECORD_PROVENANCE_SECTION].includes(sectionOf(row))),
  };
}

/** "ok" for a chart that was opened from the schedule, and whose every screen bore a title that could be checked. */
export function provenanceVerdict(row: EngineRow | null): ProvenanceVerdict {
  if (!row) return "none";
  if (count(row.title_mismatch) > 0) return "mismatch";
  const openedVia = paneText(row.opened_via).toLowerCase();
  if (openedVia === "searched" || openedVia === "no-schedule") return "searched";
  const isChecked = count(row.chart_screens) > 0 && count(row.title_no_pane) + count(row.title_no_name) === 0;
  return openedVia === "schedule" && isChecked && count(row.title_match) > 0 ? "ok" : "unchecked";
}

export function paneText(value: unknown): string {
  return fieldText(value).slice(0, MAX_FIELD_LENGTH);
}

function sectionOf(row: unknown): string {
  return isJsonObject(row) ? paneText(row.section).toLowerCase() : "";
}

function count(value: unknown): number {
  const n = value === true ? 1 : Number(fieldText(value));
  return Number.isInteger(n) && n >= 0 ? n : 0;
}
