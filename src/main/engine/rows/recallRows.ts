// The recall list as the screen shows it: names and dates, but no patient ids.
import { fnv1a } from "../../../shared/fnv1a.ts";
import type { TendwellRiskRow } from "../../../shared/records/patients.ts";
import { type EngineRow, fieldText, readEngineRows } from "./engineRow.ts";

/** A file that can't be read holds no recalls. */
export async function parseRecallJsonl(path: string): Promise<TendwellRiskRow[]> {
  return (await readEngineRows(path).catch(() => [])).map(riskRowOf);
}

/** "YYYY-MM-DD". The grid follows Windows' own format; where day and month could be either, the nearer date wins. */
export function normalizeGridDate(raw: unknown, now = Date.now()): string | null {
  const text = fieldText(raw);
  if (/^\d{4}-\d{2}-\d{2}/.test(text)) return text.slice(0, 10);
  const [, a, b, year] = /^(\d{1,2})[/-](\d{1,2})[/-](\d{4})$/.exec(text) ?? [];
  const distance = ({ month, day }: { month: number; day: number }) =>
    Math.abs(Date.UTC(Number(year), month - 1, day) - now);
  const [date] = [
    { month: Number(a), day: Number(b) },
    { month: Number(b), day: Number(a) },
  ]
    .filter(({ month, day }) => month >= 1 && month <= 12 && day >= 1 && day <= 31)
    .sort((one, other) => distance(one) - distance(other));
  return date ? [year, ...[date.month, date.day].map((n) => String(n).padStart(2, "0"))].join("-") : null;
}

function riskRowOf(row: EngineRow): TendwellRiskRow {
  const name = fieldText(row.patient_name ?? row.patientName);
  return {
    // The same from scan to scan, and the same for namesakes.
    patientExternalId: `scr-${fnv1a(name.toLowerCase()).toString(16).padStart(8, "0")}`,
    ...splitName(name),
    dateOfBirth: null,
    lastVisitAt: null,
    firstFutureApptAt: null,
    lastBrokenApptAt: null,
    lastActiveApptAt: null,
    recall: {
      dueDate: normalizeGridDate(row.due_date ?? row.dueDate),
      intervalMonths: null,
      typeDescription: fieldText(row.recall_type ?? row.recallType) || null,
      disabled: false,
    },
  };
}

function splitName(name: string): { firstName: string; lastName: string } {
  const mark = name.includes(",") ? "," : " ";
  const [head = "", ...rest] = name.split(mark);
  const [before, after] = [head.trim(), rest.join(mark).trim()];
  return mark === "," ? { firstName: after, lastName: before } : { firstName: before, lastName: after };
}
