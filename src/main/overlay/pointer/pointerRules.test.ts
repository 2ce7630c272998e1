/*
 * Feeds plain values to the rules for the pointer's mode, window bounds, size and hold, so no
 * window, timer or registry takes part.
 */
import { expect, test } from "vitest";
import type { OverlayState } from "../../../shared/chrome/overlayState.ts";
import { arrowWindowBounds, decideRing, holdActive, resolveCursorBaseSize } from "./pointerRules.ts";

test.each<[OverlayState, string]>([
  [{ kind: "running", steps: [] }, "driving"],
  [{ kind: "running", steps: [], pausedAtMs: 0 }, "paused"],
  [{ kind: "question" }, "paused"],
  [{ kind: "running", steps: [], finish: { label: "Finish" } }, "state:running"],
  [{ kind: "error" }, "state:error"],
])("%j: %s", (state, expected) => {
  const decision = decideRing({ state, isCurrentOwner: true, enabled: true, ringAllowed: true, screenLocked: false });
  expect(decision.action === "show" ? decision.mode : decision.reason).toBe(expected);
});

// In the last row 12.4 * 3 = 37.2 rounds up to 38, and two margins of 90 make it 218; at 1.75 the
// grid is 4, so the width becomes 220.
test.each([
  [1, 1, 73, 79, 30],
  [1, 1.25, 76, 80, 30],
  [1.5, 1.5, 110, 120, 45],
  [3, 1.75, 220, 240, 90],
])("a pointer at %f on a display at %f covers whole pixels: %i x %i", (scale, dpi, width, height, tip) => {
  const expected = { x: 100 - tip, y: 200 - tip, width, height, tipX: tip, tipY: tip };
  expect(arrowWindowBounds({ x: 100.4, y: 199.6 }, scale, dpi)).toMatchObject(expected);
});

// Slider step 3 is 32 + 2 * 16 = 64; 600 is above 512 and "48" is a string, so both fall through
// to the second value.
test("its size is the person's pointer's", () => {
  const sizes = [
    [0x30, 3],
    [null, 3],
    [600, 15],
    ["48", 0],
  ].map(([base, slider]) => resolveCursorBaseSize(base, slider));
  expect(sizes).toEqual([48, 64, 256, 32]);
});

test("a clock that was set back ends a hold", () => {
  expect([holdActive(8000, 0), holdActive(8001, 0), holdActive(8000, 8000)]).toEqual([true, false, false]);
});
