import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { commlogMarker, encounterDateTime, escapeLike, pickVisitAppointment, toLocalYmd } from "./encounter.ts";
import { toWallClock } from "./values.ts";

afterAll(() => vi.unstubAllEnvs());

describe.each(["America/St_Johns", "Pacific/Auckland"])("the clinic's clock in %s", (zone) => {
  beforeAll(() => vi.stubEnv("TZ", zone));

  it.each([
    ["the visit's start on the encounter's day", "2026-03-08", "2026-03-08T14:30:00", "2026-03-08 14:30:00"],
    ["midnight without a start", "2026-03-08", undefined, "2026-03-08 00:00:00"],
    ["midnight for a start on another day", "2026-03-08", "2026-03-09T00:30:00", "2026-03-08 00:00:00"],
    ["midnight for a start that can't be read", " 2026-03-08 ", "soon", "2026-03-08 00:00:00"],
    ["a timestamp itself", "2026-03-08T09:15:00", undefined, "2026-03-08 09:15:00"],
  ])("dates a note with %s", (_, day, start, expected) => {
    expect(toWallClock(encounterDateTime(day, start))).toBe(expected);
  });

  it("keeps a bare day and takes a timestamp's local one", () => {
    expect(toLocalYmd("2026-03-08")).toBe("2026-03-08");
    expect(toLocalYmd(new Date(2026, 2, 8, 0, 30).toISOString())).toBe("2026-03-08");
    expect(toLocalYmd(new Date(2026, 2, 8, 23, 30).toISOString())).toBe("2026-03-08");
  });
});

it.each([
  ["the earlier of two equally near", "2026-03-02T10:00:00", 9],
  ["the nearest", "2026-03-02T10:01:00", 11],
  ["the first without a start", undefined, 9],
])("picks %s appointment for a visit", (_, start, hour) => {
  const day = [9, 11].map((at) => ({ aptDateTime: new Date(2026, 2, 2, at) }));
  expect(pickVisitAppointment(day, start)?.aptDateTime.getHours()).toBe(hour);
  expect(pickVisitAppointment([], start)).toBeNull();
});

it("marks rows by what an id may hold", () => {
  expect(commlogMarker(" a b_c%1 ")).toBe("[corvane-id:ab_c1-note]");
  expect(commlogMarker("x.1", "chart")).toBe("[corvane-id:x.1-chart]");
  expect(commlogMarker("%%")).toBeNull();
  expect(commlogMarker(undefined)).toBeNull();
  expect(escapeLike("100%_\\")).toBe("100\\%\\_\\\\");
});
