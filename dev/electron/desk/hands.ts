import { BrowserWindow } from "../BrowserWindow.ts";
import { screen } from "../screen.ts";
import { TITLE_BAR } from "../windowState.ts";

const CROSS_WIDTH = 40;

/** Clicks on whatever window lies under the point; one that lets clicks through passes it on. */
export async function pressAt(point: Electron.Point): Promise<void> {
  screen.cursor = point;
  const under = windowAt(point);
  if (!under) return;
  under.window.focus();
  if (under.at.y < 0) {
    const { x, width } = under.window.getBounds();
    if (point.x >= x + width - CROSS_WIDTH) under.window.close();
    return;
  }
  const at = { ...under.at, button: "left", clickCount: 1 } as const;
  const { page } = under.window.webContents;
  await page.ask("Input.dispatchMouseEvent", { type: "mouseMoved", ...under.at });
  await page.ask("Input.dispatchMouseEvent", { type: "mousePressed", ...at });
  await page.ask("Input.dispatchMouseEvent", { type: "mouseReleased", ...at });
}

/** Turns the mouse's wheel there. */
export async function scrollAt({ by, ...point }: Scroll): Promise<void> {
  const under = windowAt(point);
  await under?.window.webContents.page.ask("Input.dispatchMouseEvent", {
    type: "mouseWheel",
    ...under.at,
    deltaX: 0,
    deltaY: by,
  });
}

export interface Scroll extends Electron.Point {
  by: number;
}

export async function pressKey(key: string): Promise<void> {
  const page = BrowserWindow.getFocusedWindow()?.webContents.page;
  const text = key.length === 1 ? key : key === "Enter" ? "\r" : undefined;
  const code = KEY_CODES[key];
  await page?.ask("Input.dispatchKeyEvent", { type: "keyDown", key, text, windowsVirtualKeyCode: code });
  await page?.ask("Input.dispatchKeyEvent", { type: "keyUp", key, windowsVirtualKeyCode: code });
}

const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};

/** The window that the mouse reaches at a point of the screen, and where in its page that is: above it on the title bar. */
function windowAt({ x, y }: Electron.Point): { window: BrowserWindow; at: Electron.Point } | null {
  const window = BrowserWindow.getAllWindows().findLast(({ state }) => {
    const { bounds } = state;
    const top = bounds.y - (state.framed ? TITLE_BAR : 0);
    const isIn = x >= bounds.x && x < bounds.x + bounds.width && y >= top && y < bounds.y + bounds.height;
    return isIn && state.visible && !state.minimized && !state.clickThrough;
  });
  if (!window) return null;
  const { bounds } = window.state;
  const { zoom } = window.webContents;
  return { window, at: { x: (x - bounds.x) / zoom, y: (y - bounds.y) / zoom } };
}
