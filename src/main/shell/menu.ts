import { BrowserWindow, Menu } from "electron";
import { isRendererBusy } from "../webApp/claims/pageClaims.ts";
import { getMainAppWindow, mayReload } from "../webApp/windows.ts";
import { offerEnvironmentSwitch } from "./environmentSwitch.ts";
import { navigate } from "./leaving.ts";
import { openSettingsWindow } from "./windows/settingsWindow.ts";

export function setApplicationMenu(): void {
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      {
        label: "File",
        submenu: [
          { label: "Settings…", accelerator: "CommandOrControl+,", click: openSettingsWindow },
          { type: "separator" },
          { role: "quit", label: "Quit Tarnel" },
          {
            label: "Switch the web app…",
            accelerator: "CommandOrControl+Alt+Shift+E",
            visible: false,
            click: () => void offerEnvironmentSwitch(),
          },
        ],
      },
      { role: "editMenu" },
      {
        label: "View",
        submenu: [
          {
            label: "Back",
            accelerator: "Alt+Left",
            click: () => navigate(getMainAppWindow()?.webContents, "back"),
          },
          {
            label: "Forward",
            accelerator: "Alt+Right",
            click: () => navigate(getMainAppWindow()?.webContents, "forward"),
          },
          {
            label: "Reload",
            accelerator: "CommandOrControl+R",
            click: reloadFocusedWindow,
          },
          { label: "Reload by F5", accelerator: "F5", click: reloadUnlessBusy, visible: false },
          { type: "separator" },
          { role: "resetZoom" },
          { role: "zoomIn" },
          { role: "zoomOut" },
        ],
      },
    ]),
  );
}

/** People press F5 out of habit, and must not lose a visit that the page is recording. */
function reloadUnlessBusy(): void {
  if (!isRendererBusy()) reloadFocusedWindow();
}

/** A question lends the overlay the keyboard. */
function reloadFocusedWindow(): void {
  const window = BrowserWindow.getFocusedWindow();
  if (window && mayReload(window)) navigate(window.webContents, "reload");
}
