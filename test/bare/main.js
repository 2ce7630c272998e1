// The least program that answers a page: what Tarnel's own road is measured against.
import { fileURLToPath } from "node:url";
import { app, BrowserWindow, ipcMain } from "electron";

for (const name of process.env.BARE_DEPENDENCIES?.split(" ") ?? []) await import(name);

ipcMain.handle("bare", () => null);
app.whenReady().then(() => {
  const preload = fileURLToPath(new URL("pageApi.cjs", import.meta.url));
  const window = new BrowserWindow({ webPreferences: { preload, sandbox: true, contextIsolation: true } });
  return window.loadURL(process.env.TARNEL_TARGET_URL);
});
