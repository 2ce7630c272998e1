// What a program gets when it imports "electron" where Electron's own binary can't be had: the part of Electron that
// Tarnel uses, over Chromium's remote-debugging pipe. It differs from the real one in this:
// - Every lasting partition shares the memory of the default session.
// - Permission handlers are asked before a page loads, for all it might want.
// - `window.open` gives the page a window even when the program denies it; that one closes before it goes anywhere.
// - Web sockets pass the request hooks by.
// - Top-most, click-through and capture protection hold on the desk and in captures, not for other programs' windows.
// - On a real display, transparent windows stay minimized.

import { app } from "./App.ts";
import { BrowserWindow } from "./BrowserWindow.ts";
import type { Browser } from "./chromium/browser.ts";
import { desktopCapturer } from "./desktopCapturer.ts";
import { dialog } from "./dialog.ts";
import { ipcMain } from "./ipcMain.ts";
import { Menu, MenuItem } from "./Menu.ts";
import { nativeImage } from "./NativeImage.ts";
import { Notification, shell } from "./outside.ts";
import { watchPopups, watchTitles } from "./popups.ts";
import { powerMonitor } from "./powerMonitor.ts";
import { screen } from "./screen.ts";
import { session } from "./sessions.ts";
import { WebContents } from "./WebContents.ts";

const { protocol } = session.defaultSession;
const crashReporter: Pick<Electron.CrashReporter, "start"> = { start() {} };

app.once("started", (browser: Browser) => {
  watchPopups(browser);
  watchTitles(browser);
});

export {
  app,
  BrowserWindow,
  crashReporter,
  desktopCapturer,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  Notification,
  nativeImage,
  powerMonitor,
  protocol,
  screen,
  session,
  shell,
  WebContents as webContents,
};
