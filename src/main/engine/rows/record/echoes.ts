// Whether what the pane shows answers to what was asked for: the patient's name, and the appointment's time and column.
import type { AppointmentBlock } from "../../../../shared/records/adapter.ts";
import type { EngineRow } from "../engineRow.ts";
import { paneText } from "./paneRows.ts";

/** "none" where there is nothing to compare. */
export type Echo = "match" | "mismatch" | "none";

const HONORIFICS = ["mr", "mrs", "ms", "miss", "mx", "dr", "mstr", "master", "mme", "mlle", "m"];

/** The pane must show a last name and a first name of the request, in any order and among any others. */
export function paneNameEcho(requestedName: string, paneName: string): Echo {
  const shown = personTokens(paneName);
  const tokens = personTokens(requestedName);
  // Who was asked for by a number has no name to compare.
  const isNumber = tokens.some((word) => /\d/.test(word));
  if (!requestedName.trim() || isNumber || shown.length === 0) return "none";
  const comma = requestedName.indexOf(",");
  const last = (comma === -1 ? tokens : personTokens(requestedName.slice(0, comma))).at(-1);
  const [first] = comma === -1 ? tokens.slice(0, -1) : personTokens(requestedName.slice(comma));
  return last && first && shown.includes(last) && shown.includes(first) ? "match" : "mismatch";
}

export function blockEcho(block: AppointmentBlock | null, row: EngineRow | null): { time: Echo; col: Echo } {
  if (!block || !row) return { time: "none", col: "none" };
  return {
    time: timeEcho(block.time ?? "", paneText(row.appt_time)),
    col: columnEcho(block.column ?? "", paneText(row.appt_column)),
  };
}

/** "9:30 am", "7.45", "14 h 05", "9 h". */
const CLOCK = /(\d{1,2})(?:\s*h(?![a-z])|[:.](?=\d\d))\s*(\d{2})?\s*(?:([ap])\.?m?\b)?/;

/** Minutes after midnight. Nobody has a visit at three in the night: a bare hour from 1 to 6 is in the afternoon. */
export function clockMinutes(text: string): number | null {
  const [, hours, minutes = "00", marker = ""] = CLOCK.exec(text.toLowerCase()) ?? [];
  const hour = Number(hours);
  if (!(hour <= 23 && Number(minutes) <= 59)) return null;
  const isAfternoon = marker ? marker === "p" && hour < 12 : hour >= 1 && hour <= 6;
  const hourOfDay = marker === "a" && hour === 12 ? 0 : hour + (isAfternoon ? 12 : 0);
  return hourOfDay * 60 + Number(minutes);
}

export function withoutAccents(text: string): string {
  return text.normalize("NFKD").replace(/[\u0300-\u036f]/g, "");
}

/** The words of a person's name, however its accents were typed. */
export function nameWords(name: string): string[] {
  return words(withoutAccents(name));
}

function personTokens(text: string): string[] {
  return nameWords(text).filter((word) => word.length > 1 && !HONORIFICS.includes(word));
}

function timeEcho(asked: string, shown: string): Echo {
  const minutes = clockMinutes(asked);
  if (minutes === null) return "none";
  return clockMinutes(shown) === minutes ? "match" : "mismatch";
}

/** "Op 2" is the column "OP 2 - Hygiene". */
function columnEcho(askedText: string, shownText: string): Echo {
  const [asked, shown] = [words(askedText), words(shownText)];
  if (asked.length === 0) return "none";
  const holds = (whole: string[], part: string[]) => part.every((word) => whole.includes(word));
  return shown.length > 0 && (holds(asked, shown) || holds(shown, asked)) ? "match" : "mismatch";
}

function words(text: string): string[] {
  return text.toLowerCase().match(/[a-z0-9]+/g) ?? [];
}
