// Whether the appointment that was opened is the one that was asked for, by its time and its column.
import type { AppointmentBlock } from "../../../../shared/records/adapter.ts";
import { withoutAccents } from "../../../base/texts/withoutAccents.ts";
import type { EngineRow } from "../engineRow.ts";
import { paneText } from "./paneRows.ts";

/** "none" where there is nothing to compare. */
export type Echo = "match" | "mismatch" | "none";

export function blockEcho(block: AppointmentBlock | null, row: EngineRow | null): { time: Echo; col: Echo } {
  if (!block || !row) return { time: "none", col: "none" };
  return {
    time: timeEcho(block.time ?? "", paneText(row.appt_time)),
    col: columnEcho(block.column ?? "", paneText(row.appt_column)),
  };
}

/** "9:30 am", "7.45", "14 h 05", "9 h". */
const CLOCK = /(\d{1,2})(?:\s*h(?!\p{L})|[:.](?=\d\d))\s*(\d{2})?\s*(?:([ap])\.?m?\b)?/u;

/** Minutes after midnight. Nobody has a visit at three in the night: a bare hour from 1 to 6 is in the afternoon. */
export function clockMinutes(text: string): number | null {
  const [, hours, minutes = "00", marker = ""] = CLOCK.exec(text.toLowerCase()) ?? [];
  const hour = Number(hours);
  if (!(hour <= 23 && Number(minutes) <= 59)) return null;
  const isAfternoon = marker ? marker === "p" && hour < 12 : hour >= 1 && hour <= 6;
  const hourOfDay = marker === "a" && hour === 12 ? 0 : hour + (isAfternoon ? 12 : 0);
  return hourOfDay * 60 + Number(minutes);
}

/** The words of a person's or a column's name, however its accents were typed. */
export function nameWords(name: string): string[] {
  return (
    withoutAccents(name)
      .toLowerCase()
      .match(/[a-z0-9]+/g) ?? []
  );
}

function timeEcho(asked: string, shown: string): Echo {
  const minutes = clockMinutes(asked);
  if (minutes === null) return "none";
  return clockMinutes(shown) === minutes ? "match" : "mismatch";
}

/** "Op 2" is the column "OP 2 - Hygiene". */
function columnEcho(askedText: string, shownText: string): Echo {
  const [asked, shown] = [nameWords(askedText), nameWords(shownText)];
  if (asked.length === 0) return "none";
  const holds = (whole: string[], part: string[]) => part.every((word) => whole.includes(word));
  return shown.length > 0 && (holds(asked, shown) || holds(shown, asked)) ? "match" : "mismatch";
}
