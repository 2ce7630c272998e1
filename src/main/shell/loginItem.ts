import { app } from "electron";
import { log, messageOf } from "../base/log.ts";
import { getSettings } from "../base/settings.ts";
import { nativeWindowAvailable } from "../platform/desktop.ts";

const LOGIN_ARGUMENT = "--launched-at-login";

export function launchedAtLogin(): boolean {
  return process.argv.includes(LOGIN_ARGUMENT);
}

/** Makes Windows start the program at sign-in, or not, as the settings say. */
export function alignLoginItem(): void {
  if (!app.isPackaged || !nativeWindowAvailable()) return;
  try {
    app.setLoginItemSettings({ openAtLogin: getSettings().launchAtLogin === true, args: [LOGIN_ARGUMENT] });
  } catch (error) {
    log("login-launch", `not aligned: ${messageOf(error)}`);
  }
}
