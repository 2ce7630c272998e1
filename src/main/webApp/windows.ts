import { BrowserWindow, type WebContents } from "electron";
import type { WindowRole } from "../../shared/channels/channel.ts";

const CARDS: WindowRole[] = ["overlay", "live-call", "snippet", "pointer", "update-card"];

const windows = new Map<WindowRole, BrowserWindow>();

/** Makes a window known by what it is for, until it is closed. */
export function takeRole(role: WindowRole, window: BrowserWindow): void {
  windows.set(role, window);
  window.once("closed", () => {
    if (windows.get(role) === window) windows.delete(role);
  });
}

/** The window of that role while it is alive. */
export function windowOf(role: WindowRole): BrowserWindow | null {
  const window = windows.get(role);
  return window && !window.isDestroyed() ? window : null;
}

export function getMainAppWindow(): BrowserWindow | null {
  return windowOf("main");
}

/** What the window that shows this page is for. */
export function roleOf(page: WebContents): WindowRole | null {
  for (const [role, window] of windows) {
    if (!window.isDestroyed() && window.webContents === page) return role;
  }
  return null;
}

/** Those whose page only holds the microphone don't count: a reload would break that off. */
export function liveWindows(): BrowserWindow[] {
  const hidden = [windowOf("room-listener"), windowOf("narration")];
  return BrowserWindow.getAllWindows().filter((window) => !window.isDestroyed() && !hidden.includes(window));
}

/** A card lies over other programs. On Windows one whose page is loaded anew never hears of the pointer again. */
export function mayReload(window: BrowserWindow): boolean {
  return !CARDS.some((role) => windowOf(role) === window);
}
