import { dialog } from "electron";
import { z } from "zod";
import { httpRequest } from "../base/http.ts";
import { log, messageOf } from "../base/log.ts";
import { getSettings, saveSettings } from "../base/settings.ts";
import { getAppJwt, invalidateAppJwt } from "../webApp/appJwt.ts";
import { appTargetBase } from "../webApp/origin.ts";
import { getMainAppWindow } from "../webApp/windows.ts";
import { loadWebApp } from "./windows/mainWindow.ts";

const CHECK_TIMEOUT_MS = 8000;
const allowedAnswer = z.object({ allowed: z.literal(true) });

type Target = "prod" | "staging";

/** Changes the web app that this workstation shows. The caller reloads the windows. */
export async function switchAppTarget(target: Target): Promise<{ ok: true } | { ok: false; error: string }> {
  if (target === "staging" && !(await stagingAllowed())) {
    return { ok: false, error: "This account may not use the staging web app." };
  }
  saveSettings({ appTarget: target });
  invalidateAppJwt();
  return { ok: true };
}

/** The keyboard chord: asks the person, switches, and reloads the main window. */
export async function offerEnvironmentSwitch(): Promise<void> {
  const window = getMainAppWindow();
  if (!window) return;
  const target: Target = getSettings().appTarget === "staging" ? "prod" : "staging";
  const { response } = await dialog.showMessageBox(window, {
    type: "question",
    message: target === "staging" ? "Switch to the staging web app?" : "Switch back to the production web app?",
    detail: "The page reloads, and you may have to sign in again.",
    buttons: ["Switch", "Cancel"],
    defaultId: 1,
    cancelId: 1,
  });
  if (response !== 0) return;
  const switched = await switchAppTarget(target);
  if (switched.ok) loadWebApp(window);
  else await dialog.showMessageBox(window, { type: "info", message: switched.error, buttons: ["OK"] });
}

async function stagingAllowed(): Promise<boolean> {
  const token = await getAppJwt();
  if (!token) return false;
  try {
    const response = await httpRequest(new URL("/api/tarnel/env-switch-allowed", appTargetBase()), {
      headers: { authorization: `Bearer ${token}` },
      timeoutMs: CHECK_TIMEOUT_MS,
    });
    return response.ok && allowedAnswer.safeParse(await response.json()).success;
  } catch (error) {
    log("main-window", `staging not asked for: ${messageOf(error)}`);
    return false;
  }
}
