import { type BrowserWindow, type Display, type Rectangle, screen } from "electron";
import { rectCovers, type WorkAreaInsets, workAreaInsets } from "../../../shared/chrome/chromeGeometry.ts";
import type { OverlayChrome } from "../../../shared/chrome/overlayState.ts";

export const OVERLAY_WIDTH = 690;
export const OVERLAY_HEIGHT = 412;

/** A card at the bottom of the main display, or the whole display that the pointer is on. */
export function chromeBounds(chrome: OverlayChrome): Rectangle {
  return chrome === "agent" ? displayAtPointer().bounds : cardBounds(screen.getPrimaryDisplay().workArea);
}

/** The window is of a fixed size, so it takes a new one only while it is made resizable. */
export function setWindowBounds(window: BrowserWindow, bounds: Rectangle): void {
  window.setResizable(true);
  window.setBounds(bounds);
  // On its way to a display of another scale Windows resizes the window once more, by the old scale.
  if (!sameBounds(window.getBounds(), bounds)) window.setBounds(bounds);
  window.setResizable(false);
}

/** Lets the agent chrome follow the pointer to another display. */
export function rehomeAgentChrome(window: BrowserWindow): void {
  cover(window, displayAtPointer());
}

/** The agent chrome's display may be unplugged or get another size, also while the run rests or asks something. */
export function keepOnDisplay(window: BrowserWindow): void {
  cover(window, screen.getDisplayMatching(window.getBounds()));
}

/** Where the window lies in physical screen pixels; only Windows tells these apart from its own. */
export function physicalBounds(window: BrowserWindow): Rectangle {
  return toPhysical(window, window.getBounds());
}

/** By the scale of the window's display; without a window, by that of the display nearest to the rectangle. */
export function toPhysical(window: BrowserWindow | null, rect: Rectangle): Rectangle {
  return screen.dipToScreenRect ? screen.dipToScreenRect(window, rect) : rect;
}

/** How much of the window the taskbar and its like may cover. */
export function windowWorkAreaInsets(window: BrowserWindow): WorkAreaInsets {
  const bounds = window.getBounds();
  return workAreaInsets(bounds, screen.getDisplayMatching(bounds).workArea);
}

function cardBounds(workArea: Rectangle): Rectangle {
  return {
    x: workArea.x + Math.floor((workArea.width - OVERLAY_WIDTH) / 2),
    y: workArea.y + workArea.height - OVERLAY_HEIGHT,
    width: OVERLAY_WIDTH,
    height: OVERLAY_HEIGHT,
  };
}

function cover(window: BrowserWindow, { bounds }: Display): void {
  if (!sameBounds(window.getBounds(), bounds)) setWindowBounds(window, bounds);
}

function displayAtPointer(): Display {
  try {
    return screen.getDisplayNearestPoint(screen.getCursorScreenPoint());
  } catch {
    return screen.getPrimaryDisplay();
  }
}

/** On scaled displays Windows rounds to its own pixels, so a window never gets some bounds exactly. */
function sameBounds(a: Rectangle, b: Rectangle): boolean {
  return rectCovers(a, b) && rectCovers(b, a);
}
