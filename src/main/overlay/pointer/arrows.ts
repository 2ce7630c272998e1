// The two arrows that the pointer's page draws. A unit is a pixel of a pointer of the default size; the tip is the origin.

type Outline = [x: number, y: number][];

/** The outer edge of Windows' own arrow. */
export const ARROW_OUTLINE: Outline = [
  [0, 0],
  [12.4, 12.4],
  [7.2, 12.4],
  [9.4, 17.4],
  [6.4, 18.7],
  [3.9, 13.8],
  [0, 16.9],
];
export const AGENT_ARROW_OUTLINE: Outline = [
  [0, 0],
  [14.1, 4.6],
  [7.5, 7.5],
  [4.6, 14.1],
];
/** The room for the glow around either. */
export const ARROW_MARGIN = 30;

export function arrowBoundsForScale(scale: number) {
  const [xs, ys] = [ARROW_OUTLINE.map(([x]) => x * scale), ARROW_OUTLINE.map(([, y]) => y * scale)];
  const [minX, minY, maxX, maxY] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  return { minX, minY, maxX, maxY, width: maxX - minX, height: maxY - minY };
}

export const arrowPathForScale = (scale: number) => pathOf(ARROW_OUTLINE, scale);
export const agentArrowPath = (scale: number) => pathOf(AGENT_ARROW_OUTLINE, scale);

function pathOf(outline: Outline, scale: number): string {
  const points = outline.map((point) => point.map((unit) => Number((unit * scale).toFixed(3))).join(" "));
  return `M${points.join("L")}Z`;
}
