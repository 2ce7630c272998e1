import { IPC } from "../../shared/channels/index.ts";
import { despite } from "../base/despite.ts";
import { getSettings, saveSettings } from "../base/settings.ts";
import { localDay } from "../base/time/localDay.ts";
import { every } from "../base/time/timing.ts";
import { isAutomationOverlayActive } from "../overlay/current.ts";
import { isWorkstationIdle, screenIsLocked, workstationIdleSeconds } from "../platform/idleness/idle.ts";
import { msSinceResume } from "../platform/idleness/sleep.ts";
import { getAppJwt } from "../webApp/appJwt.ts";
import { sendTo } from "../webApp/broadcast.ts";
import { isRendererBusy } from "../webApp/claims/pageClaims.ts";
import { isWebAppUrl } from "../webApp/origin.ts";
import { getMainAppWindow } from "../webApp/windows.ts";
import { screenBusy } from "./busy.ts";

const CHECK_EVERY_MS = 60_000;
const IDLE_SECONDS = 600;

let nudgedOn = "";
let refreshedThisIdleSpell = false;

/** Tells the web app once a day that the day's sync is due, and once an idle spell that it may refresh itself. */
export function armNudges(): void {
  every(CHECK_EVERY_MS, () => {
    void nudgeDailySync();
    nudgeIdleRefresh();
  });
}

export async function nudgeDailySync(today = localDay()): Promise<void> {
  if (nudgedOn === today || getSettings().dailySyncNudgedOn === today) return;
  // Whoever is yet to sign in would never hear of it.
  if (!readyWebApp() || !(await getAppJwt())) return;
  const window = readyWebApp();
  if (!window || nudgedOn === today) return;
  // First, since a full disk must neither keep the day from its sync nor bring it every minute.
  nudgedOn = today;
  sendTo(window, IPC.EVENT_DAILY_SYNC_DUE, undefined);
  despite("daily-sync", "the day was not noted", () => saveSettings({ dailySyncNudgedOn: today }));
}

/** A locked screen is no idle one: nobody there could undo what a refresh upsets. */
export function nudgeIdleRefresh(): void {
  if (
    msSinceResume() < IDLE_SECONDS * 1000 ||
    !isWorkstationIdle({ idleThresholdSeconds: IDLE_SECONDS, treatLockedAsIdle: false })
  ) {
    refreshedThisIdleSpell = false;
    return;
  }
  const window = refreshedThisIdleSpell ? null : readyWebApp();
  if (!window) return;
  refreshedThisIdleSpell = true;
  sendTo(window, IPC.EVENT_IDLE_REFRESH_DUE, { idleSeconds: workstationIdleSeconds() });
}

/** The main window, once the web app can be seen in it and nothing is busy, not even a card that waits for a verdict. */
function readyWebApp() {
  const window = getMainAppWindow();
  if (!window || window.webContents.isLoadingMainFrame() || !isWebAppUrl(window.webContents.getURL())) return null;
  return screenIsLocked() || screenBusy() || isAutomationOverlayActive() || isRendererBusy() ? null : window;
}
