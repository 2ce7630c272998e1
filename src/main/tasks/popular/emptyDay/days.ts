// Days as "YYYY-MM-DD". They are counted at midnight UTC, so that no change of the clocks moves one.

/** The web app imports no day further ahead. */
export const PICK_DAYS_AHEAD = 60;

export function addDays(day: string, n: number): string {
  return new Date(midnight(day).getTime() + n * 86_400_000).toISOString().slice(0, 10);
}

/** 0 for a Sunday. */
export function weekdayOf(day: string): number {
  return midnight(day).getUTCDay();
}

/** The first day of that weekday after this one. */
export function nextOf(weekday: number, day: string): string {
  return addDays(day, ((weekday - weekdayOf(day) + 6) % 7) + 1);
}

/** The first Monday to Friday after this day. */
export function nextWeekday(day: string): string {
  return weekdayOf(day) >= 5 ? nextOf(1, day) : addDays(day, 1);
}

export function isImportable(day: string, today: string): boolean {
  return day > today && day <= addDays(today, PICK_DAYS_AHEAD);
}

export const longDayLabel = labelOf({ weekday: "long", month: "long", day: "numeric" });
export const shortDayLabel = labelOf({ weekday: "long", month: "short", day: "numeric" });
export const monthDayLabel = labelOf({ month: "long", day: "numeric" });
export const monthDayYearLabel = labelOf({ month: "long", day: "numeric", year: "numeric" });
export const shortMonthDayLabel = labelOf({ month: "short", day: "numeric" });
export const weekdayLabel = labelOf({ weekday: "long" });

function labelOf(parts: Intl.DateTimeFormatOptions): (day: string) => string {
  return (day) => midnight(day).toLocaleDateString("en-US", { ...parts, timeZone: "UTC" });
}

function midnight(day: string): Date {
  return new Date(`${day}T00:00:00Z`);
}
