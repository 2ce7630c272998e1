import { localDay } from "../../base/time/localDay.ts";

/** How Open Dental leaves a date empty. */
export const EMPTY_DATE = "0001-01-01";

/** Open Dental keeps the rows of all patients, also of those who were deleted or died. */
export const PAT_STATUS_ARCHIVED = 3;
export const PAT_STATUS_DELETED = 4;
export const PAT_STATUS_DECEASED = 5;

/** The whole number that an id is, in plain digits; else null. "12b" is somebody else's id, not patient 12. */
function wholeNumber(id: string): string | null {
  const [, number = null] = /^\s*0*(\d+)\s*$/.exec(id) ?? [];
  return number;
}

/** The row that an id names. Null when it names none, as 0 does. */
export function rowOfId(id: string): string | null {
  return rowNumber(wholeNumber(id)) ?? null;
}

/** The number of another row that this one names; Open Dental writes 0 for none. */
export function rowNumber(number: string | null | undefined): string | undefined {
  return !number || number === "0" ? undefined : number;
}

/** A DATE column's day; absent where Open Dental left it empty. */
export function formatDate(day: string | null): string | undefined {
  return day && !day.startsWith("0001-") && !day.startsWith("0000-") ? day : undefined;
}

/** The instant at which the clinic's clock showed a DATETIME column's value; null where Open Dental left it empty. */
export function fromWallClock(time: string | null): Date | null {
  const instant = new Date(formatDate(time)?.replace(" ", "T") ?? Number.NaN);
  return Number.isNaN(instant.getTime()) ? null : instant;
}

export function toIsoOrNull(time: string | null): string | null {
  return fromWallClock(time)?.toISOString() ?? null;
}

/** What the clinic's clock shows at an instant, as a DATETIME column holds it. */
export function toWallClock(time: Date): string {
  return `${localDay(time.getTime())} ${time.toTimeString().slice(0, 8)}`;
}

export function joinName(first: string | null, last: string | null): string | undefined {
  return filled(`${first?.trim() ?? ""} ${last?.trim() ?? ""}`);
}

/** The trimmed text; absent when nothing is left of it. */
export function filled(text: string | null | undefined): string | undefined {
  return text?.trim() || undefined;
}
