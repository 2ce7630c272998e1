import { dialog } from "electron";
import { z } from "zod";
import { httpRequest } from "../base/http.ts";
import { log, messageOf } from "../base/log.ts";
import { getSettings, saveSettings } from "../base/settings.ts";
import { getAppJwt, invalidateAppJwt } from "../webApp/appJwt.ts";
import { appTargetBase } from "../webApp/origin.ts";
import { getMainAppWindow, liveWindows, mayReload } from "../webApp/windows.ts";
import { whenPersonStays } from "./leaving.ts";
import { loadWebApp } from "./windows/mainWindow.ts";

const CHECK_TIMEOUT_MS = 8000;
const allowedAnswer = z.object({ allowed: z.literal(true) });

type Target = "prod" | "staging";
type Switched = { ok: true } | { ok: false; error: string };

/** The target that the main window still shows, from a switch until its page has gone. */
let targetLeft: Target | null = null;

/** A page's request: switches, and has every window start over once the page has its answer. */
export async function switchAppTarget(target: Target): Promise<Switched> {
  const switched = await changeTarget(target);
  if (switched.ok) setImmediate(reloadAllWindows);
  return switched;
}

/** The keyboard chord: asks the person, switches, and reloads the main window. */
export async function offerEnvironmentSwitch(): Promise<void> {
  const window = getMainAppWindow();
  if (!window) return;
  const target: Target = storedTarget() === "staging" ? "prod" : "staging";
  const { response } = await dialog.showMessageBox(window, {
    type: "question",
    message: target === "staging" ? "Switch to the staging web app?" : "Switch back to the production web app?",
    detail: "The page reloads, and you may have to sign in again.",
    buttons: ["Switch", "Cancel"],
    defaultId: 1,
    cancelId: 1,
  });
  if (response !== 0) return;
  const switched = await changeTarget(target);
  if (window.isDestroyed()) return;
  if (switched.ok) loadWebApp(window);
  else await dialog.showMessageBox(window, { type: "info", message: switched.error, buttons: ["OK"] });
}

async function changeTarget(target: Target): Promise<Switched> {
  if (target === "staging" && !(await stagingAllowed())) {
    return { ok: false, error: "This account may not use the staging web app." };
  }
  const before = storedTarget();
  storeTarget(target);
  targetLeft ??= before;
  getMainAppWindow()?.webContents.once("did-navigate", () => {
    targetLeft = null;
  });
  whenPersonStays(takeSwitchBack);
  return { ok: true };
}

/** The page that the person has kept would else work against the other web app. */
function takeSwitchBack(): void {
  if (targetLeft) storeTarget(targetLeft);
  targetLeft = null;
}

function storedTarget(): Target {
  return getSettings().appTarget ?? "prod";
}

function storeTarget(target: Target): void {
  saveSettings({ appTarget: target });
  invalidateAppJwt();
}

function reloadAllWindows(): void {
  const main = getMainAppWindow();
  loadWebApp(main);
  for (const window of liveWindows()) if (window !== main && mayReload(window)) window.webContents.reload();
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
