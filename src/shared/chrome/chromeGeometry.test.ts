import { describe, expect, it } from "vitest";
import {
  chromeFloorRects,
  type DisplayGeometry,
  physicalRectToOverlayLocal,
  pickDisplayForPhysicalRect,
  sanitizeChromeRects,
} from "./chromeGeometry.ts";

const laptop: DisplayGeometry = {
  dip: { x: 0, y: 0, width: 1280, height: 720 },
  physical: { x: 0, y: 0, width: 1920, height: 1080 },
};
const monitor: DisplayGeometry = {
  dip: { x: 1280, y: 0, width: 1920, height: 1080 },
  physical: { x: 1920, y: 0, width: 1920, height: 1080 },
};

describe("rectangles on two displays of different scale", () => {
  it.each([
    ["centre on the second", { x: 1900, y: 10, width: 100, height: 50 }, monitor],
    ["centre on neither, larger overlap with the first", { x: 1700, y: -400, width: 400, height: 600 }, laptop],
    ["on neither", { x: 0, y: 2000, width: 10, height: 10 }, null],
  ])("%s", (_, rect, display) => {
    expect(pickDisplayForPhysicalRect(rect, [laptop, monitor])).toBe(display);
  });

  it("land in the overlay window's own pixels", () => {
    const frame = { x: 150, y: 100, width: 1000, height: 100 };
    expect(physicalRectToOverlayLocal(frame, laptop, { x: 100, y: 0, width: 500, height: 500 })).toEqual({
      x: 0,
      y: 66.67,
      width: 666.67,
      height: 66.67,
    });
  });
});

describe("the page's report of where it paints", () => {
  const rect = { x: -10, y: 690, width: 100, height: 100 };

  it("is clipped to the window, and what lies outside is dropped", () => {
    const outside = { x: 2000, y: 0, width: 50, height: 50 };
    expect(sanitizeChromeRects([rect, outside], 1000, 700)).toEqual([{ x: 0, y: 690, width: 90, height: 10 }]);
    expect(sanitizeChromeRects([], 1000, 700)).toEqual([]);
  });

  it.each([
    ["not a list", rect],
    ["too many rectangles", Array(17).fill(rect)],
    ["one without a height", [rect, { x: 0, y: 0, width: 1 }]],
    ["one of negative width", [rect, { ...rect, width: -1 }]],
  ])("is refused whole: %s", (_, report) => {
    expect(sanitizeChromeRects(report, 1000, 700)).toBeNull();
  });

  it.each([
    [1920, 1080, { x: 580, y: 0, width: 760, height: 56 }, { x: 400, y: 1008, width: 1120, height: 72 }],
    [1000, 700, { x: 120, y: 0, width: 760, height: 56 }, { x: 80, y: 628, width: 840, height: 72 }],
  ])("never leaves out the island and the tab of a %i × %i window", (width, height, island, tab) => {
    const floor = chromeFloorRects(width, height);
    expect(floor).toHaveLength(6);
    expect(floor.slice(4)).toEqual([island, tab]);
  });
});
