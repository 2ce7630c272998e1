import { BrowserWindow, type BrowserWindowConstructorOptions } from "electron";
import type { WindowRole } from "../../shared/channels/channel.ts";
import { log, messageOf } from "../base/log.ts";
import { ownPageUrl, pageApiScript } from "./ownPages.ts";
import { takeRole } from "./windows.ts";

/** A window of the program: its page is isolated and sandboxed, and finds the page API. */
export function openWindow(role: WindowRole, options: BrowserWindowConstructorOptions): BrowserWindow {
  const window = new BrowserWindow({
    ...options,
    webPreferences: {
      ...options.webPreferences,
      preload: pageApiScript(),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
    },
  });
  takeRole(role, window);
  return window;
}

/** A window that shows one of the program's own pages. */
export function openOwnPage(role: WindowRole, page: string, options: BrowserWindowConstructorOptions): BrowserWindow {
  const window = openWindow(role, options);
  window.loadURL(ownPageUrl(page)).catch((error) => {
    // A window may be closed before its page is there.
    if (!window.isDestroyed()) log("windows", `the page "${page}" did not load: ${messageOf(error)}`);
  });
  return window;
}
