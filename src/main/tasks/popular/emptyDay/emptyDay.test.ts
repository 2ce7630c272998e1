import { describe, expect, it } from "vitest";
import type { QuestionState } from "../../../../shared/chrome/overlayState.ts";
import type { PopularTaskResult } from "../../../../shared/runs/popularTasks.ts";
import { askEmptyDayOnScreen, emptyDayAnswers } from "./ask.ts";
import { coerceEmptyDay, emptyDayAskKind } from "./claim.ts";
import { parseTypedDay } from "./typedDay.ts";

const TUESDAY = "2024-10-15";
const RANGE = "Corvane can import a day from tomorrow to December 14.";
const UNREADABLE = "Corvane couldn't tell which day that is. Try “Tuesday” or “Oct 14”.";

function read(typed: string, today = TUESDAY, readDate = today): string {
  const reading = parseTypedDay(typed, today, readDate);
  if (!reading.ok) return reading.message;
  return reading.choice.kind === "day" ? reading.choice.date : reading.choice.kind;
}

describe("a typed day", () => {
  it.each([
    ["Non merci", "dismiss"],
    ["Réessayer", "retry"],
    ["aujourd’hui", "For today, choose “Try again”. Or type a day from tomorrow to December 14."],
    ["demain", "2024-10-16"],
    ["vendredi", "2024-10-18"],
    ["Tuesday", "2024-10-22"],
    ["next friday", "Did you mean Friday, Oct 18 or Friday, Oct 25? Type the date, like “Oct 18”."],
    ["le 1er novembre", "2024-11-01"],
    ["10/11", "Did you mean November 10? Type the month, like “Nov 10”."],
    ["11/12", "Did you mean November 12 or December 11? Type the month, like “Nov 12”."],
    ["24/10/14", "Did you mean October 24, 2014 or October 14, 2024? Type the month, like “Oct 24”."],
    ["24.10.2024", "2024-10-24"],
    ["feb 29", `That day has passed. ${RANGE}`],
    ["14/10", `That day has passed. ${RANGE}`],
    ["2024-12-14", "2024-12-14"],
    ["2024-12-15", `That's more than 60 days ahead. ${RANGE}`],
    ["tuesday oct 22", "2024-10-22"],
    ["monday oct 22", "October 22 is a Tuesday. Which day did you mean?"],
    ...["", "le 3e", "oct", "3 fridays", "oct 22 23", "2024-02-30", "constructor"].map((typed) => [typed, UNREADABLE]),
  ])("%j reads as %s", (typed, expected) => expect(read(typed)).toBe(expected));

  it("may lie in the next year, or after a later day that was read", () => {
    expect(read("jan 6", "2024-12-20")).toBe("2025-01-06");
    expect(read("tuesday", TUESDAY, "2024-10-20")).toBe("2024-10-22");
    expect(read("wednesday", TUESDAY, "2024-10-20")).toContain("Wednesday, Oct 16 or Wednesday, Oct 23?");
  });
});

it.each([
  ["2024-10-11", "2024-10-11", ["Monday, Oct 14", "Tomorrow", "Tuesday, Oct 15"]],
  [TUESDAY, TUESDAY, ["Wednesday, Oct 16", "Thursday, Oct 17"]],
  ["2024-01-02", TUESDAY, ["Tomorrow"]],
])("after an empty %s, read on %s, offers %j", (readDate, today, days) => {
  expect(emptyDayAnswers(readDate, today).map(({ label }) => label)).toEqual([...days, "Try again", "No thanks"]);
});

it("believes an empty day, and asks about it, only when nothing speaks against it", () => {
  const empty: PopularTaskResult = { taskId: "sync-calendar", success: true, partial: false, detail: "", rows: [] };
  const asking = { params: { askEmptyDay: true }, canAsk: true, checking: false };
  expect(coerceEmptyDay("confirmed", empty)).toBe("confirmed");
  expect(coerceEmptyDay("unconfirmed", empty)).toBeUndefined();
  expect(emptyDayAskKind({ ...empty, rows: [{ patient_name: "Office closed" }] }, asking)).toBe("empty");
  expect(emptyDayAskKind({ ...empty, success: false, emptyDay: "unconfirmed" }, asking)).toBe("unconfirmed");
  const doubts: Partial<PopularTaskResult>[] = [
    { success: false },
    { partial: true },
    { cancelled: true },
    { dateVerified: false },
    { rows: [{ patient_name: "Ann Lee" }], rowCount: 0 },
  ];
  for (const doubt of doubts) {
    expect(coerceEmptyDay("confirmed", { ...empty, ...doubt })).toBeUndefined();
    expect(emptyDayAskKind({ ...empty, ...doubt }, asking)).toBeNull();
  }
  for (const other of [{ params: { askEmptyDay: "true" } }, { canAsk: false }, { checking: true }]) {
    expect(emptyDayAskKind(empty, { ...asking, ...other })).toBeNull();
  }
});

it.each([
  [["what?", "Wednesday, Oct 16"], 2, { ended: "answer", choice: { kind: "day", date: "2024-10-16" } }],
  [["what?", null], 2, { ended: "timeout" }],
  [Array(9).fill("what?"), 8, { ended: "exhausted" }],
])("asks again after %j", async (answers, asks, outcome) => {
  const painted: QuestionState[] = [];
  const overlay = {
    setState: painted.push.bind(painted),
    waitForAnswer: async () => answers[painted.length - 1] ?? null,
  };
  const day = { readDate: TUESDAY, today: TUESDAY, pmsName: "Open Dental", askKind: "empty" } as const;
  expect(await askEmptyDayOnScreen({ ...day, overlay, pmsWindow: { hwnd: null, exes: [] }, log() {} })).toEqual(
    outcome,
  );
  expect(painted).toHaveLength(asks);
  expect(painted[1]).toMatchObject({ hint: UNREADABLE, reask: true });
});
