import { describe, expect, it } from "vitest";
import { type DentalChartRead, insuranceCaptureHasContent, wrapDentalChartRead } from "./record.ts";

const nested = (levels: number, value: unknown): Record<string, unknown> =>
  levels === 1 ? { value } : { inner: nested(levels - 1, value) };

describe("insurance read from the screen", () => {
  it.each([
    ["a named field", { carrier: "Maple Dental", raw: {} }, true],
    ["blank fields and a flag", { carrier: " ", raw: { active: true, note: "" } }, false],
    ["a number in the raw object", { raw: { copay: 0 } }, true],
    ["text at the deepest level looked at", { raw: nested(8, "plan") }, true],
    ["text a level deeper", { raw: nested(9, "plan") }, false],
  ])("%s", (_, capture, expected) => {
    expect(insuranceCaptureHasContent(capture)).toBe(expected);
  });

  it("is left out of a record when it says nothing", () => {
    const chart: DentalChartRead = {
      patientExternalId: "42",
      surface: "cua-user-query",
      fetchedAt: "2026-01-05T09:00:00.000Z",
      procedures: [],
      toothInitials: [],
      perioExams: [],
      available: { procedures: true, toothInitials: false, perio: false, procNotes: false },
    };
    const record = wrapDentalChartRead(chart, { adapterFamily: "od", insurance: { raw: { active: false } } });
    expect(record.lane).toBe("user-query");
    expect(record.sections).toEqual({ dental: chart, dentalDialect: "od-numeric" });
    expect(record.available).toEqual({ dental: true });
  });
});
