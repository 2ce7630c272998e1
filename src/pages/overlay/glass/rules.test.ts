import { expect, test } from "vitest";
import { type Colour, nextHudGlass } from "../../shared/liftRules.ts";
import { fillPlan, snapToEdges } from "./fillRules.ts";

const window = { width: 1000, height: 600 };

test.each<[shortBy: number, hasGround: boolean, plan: string | null]>([
  [2, true, null],
  [100, false, "extend"],
  [200, false, null],
  [200, true, "ground"],
  [1000, true, null],
])("a picture that is %i px short, with a ground %s: %s", (shortBy, hasGround, plan) => {
  const rect = snapToEdges({ x: -shortBy, y: 3, width: 1000, height: 597 }, window);
  expect(fillPlan(rect, window, hasGround)).toBe(plan);
});

const grey = (...values: number[]) => [values.map((value): Colour => [value, value, value])];

test("the lift is as weak as the worst colour under the words allows", () => {
  expect(nextHudGlass(grey(255, 250), null)).toEqual({ ground: "light", lift: 0 });
  expect(nextHudGlass(grey(0, 10), null)).toEqual({ ground: "dark", lift: 0 });
  expect(nextHudGlass(grey(255, 255, 255, 255, 0), null).lift).toBe(0.7);
  expect(nextHudGlass([], null)).toEqual({ ground: "light", lift: 0.9 });
});

test("the ground changes only across a gap, and while it holds the lift never drops", () => {
  const light = nextHudGlass(grey(125), null);
  const still = nextHudGlass(grey(108), light);
  const dark = nextHudGlass(grey(100), still);
  const grounds = [light, still, dark, nextHudGlass(grey(130), dark), nextHudGlass(grey(140), dark)];
  expect(grounds.map(({ ground }) => ground)).toEqual(["light", "light", "dark", "dark", "light"]);
  expect(nextHudGlass(grey(255), still).lift).toBe(still.lift);
  expect(dark.lift).toBeLessThan(still.lift);
});
