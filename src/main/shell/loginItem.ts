import { app } from "electron";
import { log, messageOf } from "../base/log.ts";
import { getSettings, settingsCanBeRead } from "../base/settings.ts";
import { nativeWindowAvailable } from "../platform/desktop.ts";

const LOGIN_ARGUMENT = "--launched-at-login";

export function launchedAtLogin(): boolean {
  return process.argv.includes(LOGIN_ARGUMENT);
}

/** Makes Windows start the program at sign-in, or not, as the settings say. */
export function alignLoginItem(): void {
  if (!app.isPackaged || !nativeWindowAvailable() || !settingsCanBeRead()) return;
  const args = [LOGIN_ARGUMENT];
  const openAtLogin = getSettings().launchAtLogin === true;
  try {
    // Setting it again would undo what a person switched off in Windows' own list.
    if (app.getLoginItemSettings({ args }).openAtLogin !== openAtLogin) app.setLoginItemSettings({ openAtLogin, args });
  } catch (error) {
    log("login-launch", `not aligned: ${messageOf(error)}`);
  }
}
