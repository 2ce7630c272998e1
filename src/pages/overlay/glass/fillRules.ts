// What to do about a picture that doesn't reach the window's edges.
import { type Rect, rectCovers } from "../../../shared/chrome/chromeGeometry.ts";

const SNAP_PX = 3;
const SMEAR_MAX_PX = 120;

type Size = { width: number; height: number };

/** Scaling leaves a picture of the whole display a pixel or two short. */
export function snapToEdges({ x, y, width, height }: Rect, window: Size): Rect {
  const start = (edge: number) => (edge > 0 && edge <= SNAP_PX ? 0 : edge);
  const end = (edge: number, limit: number) => (edge < limit && edge >= limit - SNAP_PX ? limit : edge);
  return {
    x: start(x),
    y: start(y),
    width: end(x + width, window.width) - start(x),
    height: end(y + height, window.height) - start(y),
  };
}

export function coversWindow(rect: Rect, window: Size): boolean {
  return rectCovers(rect, { x: 0, y: 0, ...window }, 0);
}

/** "ground" lays an earlier picture of the whole window under it, "extend" smears its own edges outward. */
export function fillPlan({ x, y, width, height }: Rect, window: Size, hasGround: boolean): "ground" | "extend" | null {
  const across = Math.max(0, x, window.width - x - width);
  const down = Math.max(0, y, window.height - y - height);
  if (across + down === 0 || across >= window.width || down >= window.height) return null;
  if (hasGround) return "ground";
  return Math.max(across, down) <= SMEAR_MAX_PX ? "extend" : null;
}
