// Dates as Open Dental's grids show them: "3/14/2025", "14-3-2025" or "2025-03-14".
import { fieldText } from "./engineRow.ts";

const CENTURY_MS = 100 * 365 * 86_400_000;

/**
 * A grid shows all its dates in Windows' own format: the one that makes dates of more of them, and where both do so of as
 * many, the one that brings them nearer to today.
 */
export function monthStandsFirst(dates: unknown[], now = Date.now()): boolean {
  const distance = (isMonthFirst: boolean) =>
    dates
      .map((date) => normalizeGridDate(date, isMonthFirst)?.split("-").map(Number) ?? [])
      .map(([year, month = 1, day]) => (year ? Math.abs(Date.UTC(year, month - 1, day) - now) : CENTURY_MS))
      .reduce((sum, one) => sum + one, 0);
  return distance(true) <= distance(false);
}

/** "YYYY-MM-DD"; null for what is no date in that format. */
export function normalizeGridDate(raw: unknown, isMonthFirst: boolean): string | null {
  const text = fieldText(raw);
  if (/^\d{4}-\d{2}-\d{2}/.test(text)) return text.slice(0, 10);
  const [, a, b, year] = /^(\d{1,2})[/-](\d{1,2})[/-](\d{4})$/.exec(text) ?? [];
  const [month, day] = isMonthFirst ? [Number(a), Number(b)] : [Number(b), Number(a)];
  const isReal = month >= 1 && month <= 12 && day >= 1 && day <= 31;
  return isReal ? [year, ...[month, day].map((n) => String(n).padStart(2, "0"))].join("-") : null;
}
