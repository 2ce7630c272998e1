import { type EngineRow, fieldText } from "../engineRow.ts";

export const MAX_APPOINTMENT_MINUTES = 600;
const MIN_APPOINTMENT_MINUTES = 5;
const NOON = 12 * 60;
const MIDNIGHT = 24 * 60;

const HOUR_WORD = "(?:h|hrs?|hres?|hours?|heures?)";
const MINUTE_WORD = "(?:m|mins?|minutes?)";
const LABEL = /^[\p{L}\s]+:\s*/u;
const HOURS_LENGTH = new RegExp(`^(\\d{1,2})\\s*${HOUR_WORD}\\.?\\s*(?:(\\d{1,2})\\s*${MINUTE_WORD}?\\.?)?$`);
const CLOCK_LENGTH = /^(\d{1,2}):(\d{2})$/;
const MINUTES_LENGTH = new RegExp(`^(\\d{1,3})\\s*${MINUTE_WORD}?\\.?$`);
const TIME_OF_DAY = /\d\s*:\s*\d|(?<!\p{L})(?:[ap]m|[ap]\.m\.)(?!\p{L})/u;
const LOOSE_LENGTH = new RegExp(`(?<!\\d)(\\d{1,3})(?:\\s*${MINUTE_WORD})?\\b`);
const CLOCK = /^(\d{1,2})(?:\s*[:h]\s*(\d{2}))?\s*h?\s*(am|pm|a\.m\.|p\.m\.|a|p)?$/;
const RANGE_SEPARATOR = /\b(?:to|until)\b|(?<!\p{L})à(?!\p{L})|[-–—~]/iu;
const APPT_TIME = /(?<hour>\d{1,2})\s*[:h]\s*(?<minute>\d{1,2})?\s*(?<half>am|pm|a\.m\.|p\.m\.|(?<=\d)[ap]\b)?/i;
/** "9 AM". It stands at the very start: "2-3pm" doesn't begin at three. */
const BARE_HOUR = /^(?<hour>\d{1,2})\s*(?<half>[ap]\.?m)(?!\p{L})/iu;

/** When a schedule row's appointment starts, in minutes after midnight. A practice's 2:15 is in the afternoon. */
export function parseApptTime(raw: unknown): number | null {
  const text = fieldText(raw);
  const found = (BARE_HOUR.exec(text) ?? APPT_TIME.exec(text))?.groups;
  if (!found) return null;
  const minutes = Number(found.minute ?? 0);
  const half = found.half?.toLowerCase();
  let hours = Number(found.hour);
  if (half?.startsWith("p") && hours < 12) hours += 12;
  else if (half?.startsWith("a") && hours === 12) hours = 0;
  else if (!half && hours >= 1 && hours <= 5) hours += 12;
  return hours > 23 || minutes > 59 ? null : hours * 60 + minutes;
}

/** The first length in minutes that a schedule row's fields give; `startMin` is its start after midnight. */
export function appointmentLengthMinutes(row: EngineRow, startMin: number): number | null {
  const lengths = [row.duration, row.length, row.appt_length];
  // "1:30" may be a length or an end time, so every other field is asked first.
  const clockShaped = (value: unknown) => typeof value === "string" && CLOCK_LENGTH.test(value.trim());
  return (
    first([row.duration_minutes, row.duration_min, row.length_minutes], parseLengthMinutes) ??
    first(lengths, (value) => (clockShaped(value) ? null : parseLengthMinutes(value))) ??
    first([row.end_time, row.appt_end_time, row.end, row.ends_at], (end) => lengthFromEndTime(startMin, end)) ??
    first([row.time_range, row.appt_time, row.time], (range) => lengthFromRange(startMin, range)) ??
    first(lengths, (value) =>
      clockShaped(value) ? (parseLengthMinutes(value) ?? lengthFromEndTime(startMin, value)) : null,
    )
  );
}

/** A length written as a number or as text: 45, "45 min", "1h30", "Durée : 1 h". */
export function parseLengthMinutes(raw: unknown): number | null {
  if (typeof raw === "number") return plausible(Math.round(raw));
  const text = fieldText(raw).toLowerCase().replace(LABEL, "");

  const hours = HOURS_LENGTH.exec(text);
  if (hours) return plausible(Number(hours[1]) * 60 + Number(hours[2] ?? 0));
  const clock = CLOCK_LENGTH.exec(text);
  if (clock) {
    const [h, m] = [Number(clock[1]), Number(clock[2])];
    return h > 2 || m > 59 ? null : plausible(h * 60 + m);
  }
  const minutes = MINUTES_LENGTH.exec(text);
  if (minutes) return plausible(Number(minutes[1]));
  if (TIME_OF_DAY.test(text)) return null;
  const loose = LOOSE_LENGTH.exec(text);
  return loose && plausible(Number(loose[1]));
}

/** The length from a start to an end written as a clock time, which may leave out that it is in the afternoon. */
export function lengthFromEndTime(startMin: number, endText: unknown): number | null {
  const end = readClock(endText);
  if (!end) return null;
  const candidates = end.explicit ? [end.minutes] : [end.minutes, end.minutes + NOON];
  const after = candidates.find((minutes) => minutes > startMin && minutes < MIDNIGHT);
  return after === undefined ? null : plausible(after - startMin);
}

/** The length of "9:00 - 10:30"; a start that can be read there replaces `startMin`. */
export function lengthFromRange(startMin: number, rangeText: unknown): number | null {
  const pieces = fieldText(rangeText)
    .split(RANGE_SEPARATOR)
    .filter((piece) => piece.trim() !== "");
  if (pieces.length !== 2) return null;
  const [from, to] = pieces.map(readClock);
  let start = from?.minutes ?? startMin;
  // "1:00 - 2:30 pm": the afternoon of the end is the start's too.
  if (from && !from.explicit && to?.explicit && to.minutes >= NOON && start < NOON && start + NOON < to.minutes) {
    start += NOON;
  }
  return lengthFromEndTime(start, pieces[1]);
}

function first(values: unknown[], read: (value: unknown) => number | null): number | null {
  for (const value of values) {
    const minutes = read(value);
    if (minutes !== null) return minutes;
  }
  return null;
}

function plausible(minutes: number): number | null {
  return minutes >= MIN_APPOINTMENT_MINUTES && minutes <= MAX_APPOINTMENT_MINUTES ? minutes : null;
}

/** A whole text read as a time of day; explicit when it leaves no doubt between morning and afternoon. */
function readClock(raw: unknown): { minutes: number; explicit: boolean } | null {
  const found = CLOCK.exec(fieldText(raw).toLowerCase());
  if (!found) return null;
  let hours = Number(found[1]);
  const minutes = Number(found[2] ?? 0);
  const meridiem = found[3];
  if (hours > 23 || minutes > 59 || (meridiem && (hours === 0 || hours > 12))) return null;
  if (meridiem?.startsWith("p") && hours < 12) hours += 12;
  if (meridiem?.startsWith("a") && hours === 12) hours = 0;
  return { minutes: hours * 60 + minutes, explicit: Boolean(meridiem) || hours >= 13 };
}
