import { expect, test } from "vitest";
import { coerceFailure, failureCodeFromWatchtower } from "./failure.ts";
import { coerceLane, humanizeSkillTaskId, laneForOverlay } from "./lane.ts";

test.each([
  [
    { code: "timeout", step: "4", detail: " a\n\tb\u0007c " },
    { code: "timeout", step: 4, detail: "a b c" },
  ],
  [
    { code: "toString", step: 1000, detail: 5 },
    { code: "unknown", step: null, detail: "" },
  ],
  [
    { step: 0, detail: "x".repeat(200) },
    { code: "unknown", step: null, detail: "x".repeat(160) },
  ],
  [[], null],
  ["timeout", null],
])("failure %j", (given, kept) => {
  expect(coerceFailure(given)).toEqual(kept);
});

test("an incident's codes name the failure, and unknown names stay unknown", () => {
  expect(failureCodeFromWatchtower({ errorCode: "timeout", refusalCode: "skill_absent" })).toBe("skill_absent");
  expect(failureCodeFromWatchtower({ errorCode: "budget_abort" })).toBe("budget_exhausted");
  expect(failureCodeFromWatchtower({ errorCode: "constructor" })).toBe("unknown");
  expect(failureCodeFromWatchtower({})).toBe("unknown");
});

test("a lane keeps what it knows and the chip says it in words", () => {
  const lane = coerceLane({
    mode: "replay",
    skill_task: "read_record",
    skill_trust: "live-verified",
    skill_version: "3",
  });
  expect(lane).toMatchObject({ task: null, skill_task: "read_record", skill_version: 3, custom: false });
  expect(lane && laneForOverlay(lane).label).toBe("Following your taught steps · Proven live");
  expect(coerceLane({ mode: "fly" })).toBeNull();
  expect(humanizeSkillTaskId("custom_print_labels")).toBe("Print Labels");
});
