/*
 * Pins down how times and lengths on a schedule are read, from one clock text up to a whole row.
 * Null stands for text that can't be read or a length that isn't plausible. The later tables build
 * on the earlier ones, since a row's length may come from a length, an end time or a range.
 */
import { describe, expect, it } from "vitest";
import {
  appointmentLengthMinutes,
  lengthFromEndTime,
  lengthFromRange,
  parseApptTime,
  parseLengthMinutes,
} from "./appointmentTimes.ts";

const NINE = 9 * 60;

describe("times on a schedule", () => {
  // Without am or pm, hours 1 to 5 are afternoon: "5:59" is 17 × 60 + 59 = 1079, while "6:00"
  // stays at 360.
  it.each([
    ["9h30", 570],
    ["9 h 30", 570],
    ["2:15", 855],
    ["12:00 am", 0],
    ["12:30", 750],
    ["5:59", 1079],
    ["6:00", 360],
    ["13:05 pm", 785],
    ["10:00 - 11:00", 600],
    ["7pm", 1140],
    ["9 AM", 540],
    ["6:30p", 1110],
    ["12 h a 13 h", 720],
    ["2-3pm", null],
    ["9:75", null],
    ["24:00", null],
    ["", null],
    [{}, null],
  ])("%s starts at minute %s", (text, minutes) => expect(parseApptTime(text)).toBe(minutes));

  // Lengths from 5 to 600 minutes pass, so "10h" is the longest and "601" fails. "3:00" is taken
  // for a time of day.
  it.each([
    ["1h30", 90],
    ["1 h 30", 90],
    ["1 heure 15", 75],
    ["90 min", 90],
    ["1:30", 90],
    ["Durée: 1 h 30", 90],
    ["about 40 minutes", 40],
    ["10h", 600],
    [45.4, 45],
    ["4", null],
    ["601", null],
    ["3:00", null],
    ["10:30 am", null],
    ["9 a.m.", null],
    ["1.5h", null],
    ["11h", null],
    [Number.POSITIVE_INFINITY, null],
    [undefined, null],
    [{ toString: 1 }, null],
  ])("%s lasts %s minutes", (text, minutes) => expect(parseLengthMinutes(text)).toBe(minutes));

  // From 780, "2:00" is tried as 120, then as 840, which gives 60. From 480, "7:30" could only be
  // 1170, and 690 minutes is too long.
  it.each([
    [540, "10:00", 60],
    [780, "2:00", 60],
    [480, "7:30", null],
    [600, "9:00 am", null],
  ])("from minute %s to %s are %s minutes", (start, end, minutes) => {
    expect(lengthFromEndTime(start, end)).toBe(minutes);
  });

  it.each([
    ["9:00 - 10:30", 90],
    ["9h à 10h30", 90],
    ["9:00 to 10:30", 90],
    ["11:30 - 1:00", 90],
    ["2-3pm", 60],
    ["1:00 - 2:30 pm", 90],
    ["9:00 - 10:00 - 11:00", null],
    ["- 10:00", null],
    ["9:00 AM", null],
  ])("%s spans %s minutes", (range, minutes) => expect(lengthFromRange(0, range)).toBe(minutes));

  // "1:30" as a duration gives way to an end time and counts as 90 minutes only when alone. A
  // duration of 0 is passed over.
  it.each([
    [{ duration: "1:30", end_time: "10:00" }, 60],
    [{ duration: "1:30" }, 90],
    [{ duration: "10:00" }, 60],
    [{ duration_minutes: 0, end_time: "9:45" }, 45],
    [{ appt_time: "9:00 - 9:20" }, 20],
    [{ patient_name: "Jane Doe" }, null],
  ])("%o from nine o'clock lasts %s minutes", (row, minutes) => {
    expect(appointmentLengthMinutes(row, NINE)).toBe(minutes);
  });
});
