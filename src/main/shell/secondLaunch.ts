import type { BrowserWindow } from "electron";
import { log, messageOf } from "../base/log.ts";
import { getMainAppWindow, liveWindows, roleOf } from "../webApp/windows.ts";
import { screenBusy } from "./busy.ts";
import { programIsEnding } from "./quit.ts";
import { bringForward, createMainWindow } from "./windows/mainWindow.ts";

type Outcome = "busy" | "shown" | "created" | "focused-other" | "not-ready" | "failed";

/** Somebody started the program again: they want to see it, unless that would get in the way of a run or a call. */
export function onSecondLaunch(startedUp: boolean): void {
  log("main-window", `second launch: ${outcomeOf(startedUp)}`);
}

/** The person has asked for the web app, so it comes forward whatever runs. A closed window returns as at a launch. */
export function showMainWindow(): void {
  const main = getMainAppWindow();
  if (main) bringForward(main);
  else onSecondLaunch(true);
}

function outcomeOf(startedUp: boolean): Outcome {
  try {
    if (programIsEnding()) return "not-ready";
    if (screenBusy()) return "busy";
    const main = getMainAppWindow();
    if (main) {
      bringForward(main);
      return "shown";
    }
    if (startedUp) {
      createMainWindow();
      return "created";
    }
    const other = liveWindows().find(canComeForward);
    if (!other) return "not-ready";
    bringForward(other);
    return "focused-other";
  } catch (error) {
    log("main-window", `second launch: ${messageOf(error)}`);
    return "failed";
  }
}

function canComeForward(window: BrowserWindow): boolean {
  const role = roleOf(window.webContents);
  return window.isVisible() && window.isFocusable() && role !== "overlay" && role !== "live-call";
}
