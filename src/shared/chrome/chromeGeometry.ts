import { clamp } from "../clamp.ts";

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** One display's bounds as windows are placed in them, and the same bounds in physical screen pixels. */
export interface DisplayGeometry {
  dip: Rect;
  physical: Rect;
}

/** How far a window reaches past each edge of its display's work area. */
export interface WorkAreaInsets {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

export const CHROME_RECTS_MAX = 16;
export const CHROME_FLOOR_GLOW_PX = 64;
export const CHROME_FLOOR_ISLAND = { width: 760, height: 56 };
export const CHROME_FLOOR_TAB = { height: 72, shoulders: 200 };

/** The widest that the progress line at the bottom of a window may grow. */
export function maxLineWidth(windowWidth: number): number {
  return Math.min(920, 0.64 * windowWidth);
}

/** The display that holds the rectangle's centre, else the one it overlaps most. */
export function pickDisplayForPhysicalRect(phys: Rect, displays: DisplayGeometry[]): DisplayGeometry | null {
  const x = phys.x + phys.width / 2;
  const y = phys.y + phys.height / 2;
  const home = displays.find(({ physical: p }) => x >= p.x && x < p.x + p.width && y >= p.y && y < p.y + p.height);
  if (home) return home;
  let best: DisplayGeometry | null = null;
  let largest = 0;
  for (const display of displays) {
    const area = overlap(phys, display.physical);
    if (area > largest) [best, largest] = [display, area];
  }
  return best;
}

/** A rectangle on the screen as the page in the overlay window sees it. */
export function physicalRectToOverlayLocal(phys: Rect, display: DisplayGeometry, windowBounds: Rect): Rect | null {
  const { dip, physical } = display;
  if (!(physical.width > 0 && physical.height > 0 && dip.width > 0 && dip.height > 0)) return null;
  const scaleX = dip.width / physical.width;
  const scaleY = dip.height / physical.height;
  return {
    x: toHundredth(dip.x + (phys.x - physical.x) * scaleX - windowBounds.x),
    y: toHundredth(dip.y + (phys.y - physical.y) * scaleY - windowBounds.y),
    width: toHundredth(phys.width * scaleX),
    height: toHundredth(phys.height * scaleY),
  };
}

export function rectCovers(outer: Rect, inner: Rect, tolerancePx = 2): boolean {
  return (
    outer.x <= inner.x + tolerancePx &&
    outer.y <= inner.y + tolerancePx &&
    outer.x + outer.width >= inner.x + inner.width - tolerancePx &&
    outer.y + outer.height >= inner.y + inner.height - tolerancePx
  );
}

export function workAreaInsets(windowBounds: Rect, workArea: Rect): WorkAreaInsets {
  return {
    top: Math.max(0, workArea.y - windowBounds.y),
    right: Math.max(0, windowBounds.x + windowBounds.width - (workArea.x + workArea.width)),
    bottom: Math.max(0, windowBounds.y + windowBounds.height - (workArea.y + workArea.height)),
    left: Math.max(0, workArea.x - windowBounds.x),
  };
}

/** The page's report of where it paints, clipped to its window; null when any of it can't be trusted. */
export function sanitizeChromeRects(raw: unknown, width: number, height: number): Rect[] | null {
  if (!Array.isArray(raw) || !(width > 0 && height > 0) || raw.length > CHROME_RECTS_MAX) return null;
  if (!raw.every(isRect)) return null;
  return raw
    .map((rect) => {
      const x = clamp(rect.x, 0, width);
      const y = clamp(rect.y, 0, height);
      return {
        x,
        y,
        width: clamp(rect.x + rect.width, 0, width) - x,
        height: clamp(rect.y + rect.height, 0, height) - y,
      };
    })
    .filter((rect) => rect.width >= 1 && rect.height >= 1);
}

/** Where the full-display chrome may paint whatever the page reports: edge glow, island and progress tab. */
export function chromeFloorRects(width: number, height: number): Rect[] {
  if (!(width > 0 && height > 0)) return [];
  const glow = Math.min(CHROME_FLOOR_GLOW_PX, width, height);
  const island = Math.min(width, CHROME_FLOOR_ISLAND.width);
  const tab = Math.min(width, maxLineWidth(width) + CHROME_FLOOR_TAB.shoulders);
  const tabHeight = Math.min(height, CHROME_FLOOR_TAB.height);
  return [
    { x: 0, y: 0, width, height: glow },
    { x: 0, y: height - glow, width, height: glow },
    { x: 0, y: 0, width: glow, height },
    { x: width - glow, y: 0, width: glow, height },
    { x: (width - island) / 2, y: 0, width: island, height: Math.min(height, CHROME_FLOOR_ISLAND.height) },
    { x: (width - tab) / 2, y: height - tabHeight, width: tab, height: tabHeight },
  ];
}

/** The area that two rectangles share. */
export function overlap(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return width > 0 && height > 0 ? width * height : 0;
}

function toHundredth(value: number): number {
  return Math.round(value * 100) / 100;
}

function isRect(value: unknown): value is Rect {
  if (typeof value !== "object" || value === null) return false;
  const { x, y, width, height } = value as Partial<Rect>;
  return [x, y, width, height].every(Number.isFinite) && Number(width) >= 0 && Number(height) >= 0;
}
