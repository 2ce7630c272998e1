// The one way in which the program gives way to an installer, for an update or a repair.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { statfsSync, statSync } from "node:fs";
import { app } from "electron";
import { log, messageOf } from "../../base/log.ts";
import { appTargetBase } from "../../webApp/origin.ts";
import { leaveUnattended } from "../../webApp/unattended.ts";
import { getMainAppWindow } from "../../webApp/windows.ts";
import { discardRelaunchMarker, noteRelaunchBeforeInstall, type RelaunchMarker } from "./relaunchState.ts";

type Lane = RelaunchMarker["lane"];

/** Null when nothing speaks against it. */
export type WhyNot = string | null;

/** A program that still runs this long after its installer started goes back to work. */
export const INSTALL_QUIT_WATCHDOG_MS = 75_000;

/** In installers, which are packed. */
const ROOM_NEEDED = 4;

const EMPTY_PAGE = "about:blank";

/** The installer hands its environment on to the next start, and an interval set at run time is for this one only. */
const { CORVANE_APP_UPDATE_CHECK_HOURS } = process.env;

/** A person who asked for the update sees the installer at work. */
export function installerArgs(lane: Lane): string[] {
  return lane === "person" ? ["--updated", "--force-run"] : ["--updated", "/S", "--force-run"];
}

/**
 * The installer removes the old version first, and on a full disk would leave no program at all. A disk that can't be read
 * is no reason to go without updates.
 */
export function hasRoomFor(installer: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(process.resourcesPath);
    return bavail * bsize >= ROOM_NEEDED * statSync(installer).size;
  } catch {
    return true;
  }
}

/**
 * The page goes first, since only it can refuse, and an installer doesn't ask. That may take many seconds, so `whyNot` has
 * the last word. The program quits once the installer has started; otherwise the page comes back, and the reason is
 * "page_refused", "not_started" or the last word.
 */
export async function quitToInstall(lane: Lane, installer: string, whyNot = (): WhyNot => null): Promise<WhyNot> {
  noteRelaunchBeforeInstall(lane);
  const bringPageBack = await letPageGo();
  if (!bringPageBack) {
    discardRelaunchMarker();
    return "page_refused";
  }
  let started = false;
  try {
    const reason = whyNot();
    if (reason) {
      discardRelaunchMarker();
      return reason;
    }
    started = await spawnInstaller(lane, installer);
    return started ? null : "not_started";
  } finally {
    if (started) {
      setImmediate(() => app.quit());
      setTimeout(bringPageBack, INSTALL_QUIT_WATCHDOG_MS).unref();
    } else bringPageBack();
  }
}

/** Empties the main window, whose closing would end the program. Answers how to undo that; null when the page refuses. */
async function letPageGo(): Promise<(() => void) | null> {
  const window = getMainAppWindow();
  if (!window) return () => {};
  const page = window.webContents;
  // On a slow line the web app may not be there yet, after the start or after the last attempt.
  const address = ["", EMPTY_PAGE].includes(page.getURL()) ? appTargetBase() : page.getURL();
  // The main window sees to a load that fails.
  const load = (url: string) => void window.loadURL(url).catch(() => {});
  if (!(await leaveUnattended(page, () => load(EMPTY_PAGE)))) return null;
  return () => {
    if (window.isDestroyed()) return;
    // Or Back would lead to the empty page, which has no way forward. First, since the page is told where it can go.
    page.prependOnceListener("did-navigate", () => page.navigationHistory.clear());
    load(address);
  };
}

async function spawnInstaller(lane: Lane, installer: string): Promise<boolean> {
  try {
    const env = { ...process.env, CORVANE_APP_UPDATE_CHECK_HOURS };
    const child = spawn(installer, installerArgs(lane), { detached: true, stdio: "ignore", env });
    await once(child, "spawn");
    child.unref();
    return true;
  } catch (error) {
    log(
      lane === "repair" ? "runtime-repair" : "app-update",
      `installer spawn failed: ${messageOf(error).slice(0, 120)}`,
    );
    return false;
  }
}
