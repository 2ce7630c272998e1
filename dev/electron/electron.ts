// What a program gets when it imports "electron" where Electron's own binary can't be had: the part of Electron that
// Tarnel uses, over Chromium's remote-debugging pipe.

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
export default {
  app,
  BrowserWindow,
  crashReporter,
  desktopCapturer,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  nativeImage,
  Notification,
  powerMonitor,
  protocol,
  screen,
  session,
  shell,
  webContents: WebContents,
};
