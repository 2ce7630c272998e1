import { BrowserWindow } from "../BrowserWindow.ts";
import { screen } from "../screen.ts";

/** Clicks on whatever window lies under the point; one that lets clicks through passes it on. */
export async function pressAt(point: Electron.Point): Promise<void> {
  screen.cursor = point;
  const window = BrowserWindow.stacked().findLast(
    ({ state }) => state.visible && !state.minimized && !state.clickThrough && contains(state.bounds, point),
  );
  if (!window) return;
  window.focus();
  const { x, y } = window.getBounds();
  const at = { x: point.x - x, y: point.y - y, button: "left", clickCount: 1 } as const;
  const { page } = window.webContents;
  await page.ask("Input.dispatchMouseEvent", { type: "mouseMoved", x: at.x, y: at.y });
  await page.ask("Input.dispatchMouseEvent", { type: "mousePressed", ...at });
  await page.ask("Input.dispatchMouseEvent", { type: "mouseReleased", ...at });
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

function contains({ x, y, width, height }: Electron.Rectangle, point: Electron.Point): boolean {
  return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
}
