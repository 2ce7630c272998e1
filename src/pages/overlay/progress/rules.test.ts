import { expect, test } from "vitest";
import { glideToward, lineHeldAfterState, narrationDelta, progressLineVisible } from "./rules.ts";

test("narration goes on where it can, and starts anew where it can't", () => {
  expect(narrationDelta("Opening the chart", "Opening the chart for Tuesday")).toBe(" for Tuesday");
  expect(narrationDelta("Opening the chart for Tuesday", "Opening the chart")).toBe("");
  expect(narrationDelta("…I am opening the chart for Tuesday", "…opening the chart for Tuesday morning")).toBe(
    " morning",
  );
  expect(narrationDelta("Opening the chart", "chart is open")).toBe(null);
});

test("the line stands through a run's own question, and leaves with everything that ends the run", () => {
  const look = { chrome: "agent", glass: "blur" } as const;
  expect(lineHeldAfterState({ kind: "question", ...look }, false, true)).toBe(true);
  expect(lineHeldAfterState({ kind: "question", noCancel: true, ...look }, false, true)).toBe(false);
  expect(lineHeldAfterState({ kind: "running", steps: [], ...look }, true, true)).toBe(true);
  expect(lineHeldAfterState({ kind: "error", ...look }, true, true)).toBe(false);

  const waiting = { phase: "waiting", decision: true, visible: false, held: true, empty: false };
  expect(progressLineVisible(waiting)).toBe(true);
  expect(progressLineVisible({ ...waiting, held: false, visible: true })).toBe(false);
  expect(progressLineVisible({ ...waiting, phase: "working", decision: false, held: false, visible: true })).toBe(true);
  expect(progressLineVisible({ ...waiting, phase: "recording", visible: true })).toBe(false);
});

test("the glide eases out, keeps moving near its end and never overshoots", () => {
  expect(glideToward(0, 380, 38)).toBeCloseTo(380 * (1 - Math.exp(-0.1)));
  expect(glideToward(0, 10, 16)).toBeCloseTo(1.92);
  expect(glideToward(0, -1, 250)).toBe(-1);
});
