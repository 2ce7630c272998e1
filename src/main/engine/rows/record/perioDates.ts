// The days that a date on screen may mean, in English or in French.
import { withoutAccents } from "../../../base/texts/withoutAccents.ts";
import { monthNamed } from "../../../base/time/monthWords.ts";

const YEAR_FIRST = /(?<!\d)(\d{4})[-/.](\d{1,2})[-/.](\d{1,2})(?!\d)/;
const YEAR_LAST = /(?<!\d)(\d{1,2})[-/.](\d{1,2})[-/.](\d{4})(?!\d)/;
const WITH_MONTH_WORD = [
  /(?<word>[a-z]{3,9})\.?\s+(?<day>\d{1,2})(?:st|nd|rd|th)?,?\s+(?<year>\d{4})/g,
  /(?<!\d)(?<day>\d{1,2})(?:er)?\s+(?<word>[a-z]{3,9})\.?,?\s+(?<year>\d{4})/g,
  /(?<!\d)(?<day>\d{1,2})[-/](?<word>[a-z]{3,9})\.?[-/](?<year>\d{4})/g,
];

/** As "YYYY-MM-DD". "05/03/2024" has two readings. */
export function perioDateReadings(text: string): string[] {
  const [, year, month, day] = YEAR_FIRST.exec(text)?.map(Number) ?? [];
  if (year !== undefined) return realDay(year, month, day);

  const [, one, other, lastYear] = YEAR_LAST.exec(text)?.map(Number) ?? [];
  if (lastYear !== undefined) {
    return [...new Set([...realDay(lastYear, one, other), ...realDay(lastYear, other, one)])].sort();
  }

  const plain = withoutAccents(text).toLowerCase();
  for (const { groups = {} } of WITH_MONTH_WORD.flatMap((form) => [...plain.matchAll(form)])) {
    const month = monthNamed(groups.word ?? "");
    if (month > 0) return realDay(Number(groups.year), month, Number(groups.day));
  }
  return [];
}

function realDay(year: number, month = 0, day = 0): string[] {
  const date = new Date(0);
  date.setUTCFullYear(year, month - 1, day);
  const isReal = year >= 1 && date.getUTCMonth() === month - 1 && date.getUTCDate() === day;
  return isReal ? [date.toISOString().slice(0, 10)] : [];
}
