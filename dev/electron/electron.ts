// What a program gets when it imports "electron" where Electron's own binary can't be had: the part of Electron that
// Tarnel uses, over Chromium's remote-debugging pipe. It differs from the real one in this:
// - Permission handlers are asked before a page loads, for all it might want.
// - `window.open` gives the page a window even when the program denies it; that one closes before it goes anywhere.
// - Every partition is kept in memory only. The microphone plays a file, and there is no camera.
// - Web sockets pass the request hooks by.
// - Top-most and click-through hold on the desk, not for other programs' windows; so does capture protection.

import { app } from "./App.ts";
import type { Browser } from "./chromium/browser.ts";
import { ipcMain } from "./ipcMain.ts";
import { net } from "./network/net.ts";
import { session } from "./network/Session.ts";
import { BrowserWindow } from "./window/BrowserWindow.ts";
import { watchPopups, watchTitles } from "./window/popups.ts";
import { clipboard } from "./workstation/clipboard.ts";
import { desktopCapturer } from "./workstation/desktopCapturer.ts";
import { dialog } from "./workstation/dialog.ts";
import { Menu } from "./workstation/Menu.ts";
import { Notification } from "./workstation/Notification.ts";
import { nativeImage } from "./workstation/nativeImage.ts";
import { powerMonitor } from "./workstation/powerMonitor.ts";
import { screen } from "./workstation/screen.ts";
import { shell } from "./workstation/shell.ts";

const { protocol } = session.defaultSession;
const crashReporter: Pick<Electron.CrashReporter, "start"> = { start() {} };

app.once("started", (browser: Browser) => {
  watchPopups(browser);
  watchTitles(browser);
});

export {
  app,
  BrowserWindow,
  clipboard,
  crashReporter,
  desktopCapturer,
  dialog,
  ipcMain,
  Menu,
  Notification,
  nativeImage,
  net,
  powerMonitor,
  protocol,
  screen,
  session,
  shell,
};
