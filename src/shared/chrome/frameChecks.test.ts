import { expect, test } from "vitest";
import { bitmapLooksBlank, blankProbeSize, PAGE_BLANK_LINE, pageBlankLine } from "./blankFrame.ts";
import { chromeMaskFractions, compareGrids, fracRectOf, maskCells } from "./frameMatch.ts";

test("a picture is blank while no colour of any pixel is above 12", () => {
  const pixels = [12, 12, 12, 255, 0, 12, 0, 255];
  expect(bitmapLooksBlank(pixels, 2, 1)).toBe(true);
  expect(bitmapLooksBlank(pixels.with(6, 13), 2, 1)).toBe(false);
  expect(bitmapLooksBlank(pixels.slice(0, -1), 2, 1)).toBe(false);
  expect([blankProbeSize(1920, 1080), blankProbeSize(40, 30), blankProbeSize(1920, 1), blankProbeSize(0, 0)]).toEqual([
    { width: 64, height: 36 },
    { width: 40, height: 30 },
    { width: 64, height: 1 },
    { width: 1, height: 1 },
  ]);
  const counts = [0, 2.7, 12_345].map((n) => PAGE_BLANK_LINE.exec(pageBlankLine("seed", n))?.[2]);
  expect(counts).toEqual(["1", "2", "9999"]);
});

test.each([
  [1920, 1080, 100],
  [1366, 768, 56],
  [1024, 768, 36],
  [800, 600, 18],
])("on %i x %i the chrome leaves %i cells to compare", (width, height, cells) => {
  expect(maskCells(chromeMaskFractions(width, height)).filter((skipped) => !skipped)).toHaveLength(cells);
});

test.each<[cells: number, differing: number, by: number, verdict: string]>([
  [24, 0, 0, "match"],
  [23, 0, 0, "unknown"],
  [100, 12, 0.25, "match"],
  [100, 20, 0.25, "unknown"],
  [100, 35, 0.25, "mismatch"],
  [100, 31, 1, "mismatch"],
  [100, 100, 0.2, "unknown"],
])("of %i cells %i differ by %f: %s", (cells, differing, by, verdict) => {
  const picture = Array.from({ length: cells }, (_, cell) => (cell < differing ? by : 0));
  expect(
    compareGrids(
      picture,
      picture.map(() => 0),
    ),
  ).toBe(verdict);
});

test("a painted rectangle masks as much as lies on the display", () => {
  const display = { x: 1000, y: 0, width: 1000, height: 500 };
  expect(fracRectOf({ left: 0, top: 0, width: 1000, height: 100 }, display)).toBeNull();
  expect(fracRectOf({ left: 500, top: 250, width: 1000, height: 999 }, display)).toEqual({
    x: 0,
    y: 0.5,
    width: 0.5,
    height: 0.5,
  });
});
