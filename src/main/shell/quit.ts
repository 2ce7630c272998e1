/**
 * The one way out of the program. Only the web app's page may refuse a quit, so it is asked first and alone: Electron's
 * own quit would close the other windows meanwhile. Nothing is shut down until it has gone, so no room needs a way back.
 */
import { app } from "electron";
import { log, messageOf } from "../base/log.ts";
import { getMainAppWindow } from "../webApp/windows.ts";
import { whenPersonStays } from "./leaving.ts";

let isShutDown = false;

/** From the steps of the shut-down on, while the last windows close. */
export function programIsEnding(): boolean {
  return isShutDown;
}

/** Runs the steps once and in their order: when nothing can refuse the quit any more, or Windows ends the session. */
export function shutDownWith(steps: (() => unknown)[]): void {
  let quitWanted = false;

  function shutDown(): void {
    if (isShutDown) return;
    isShutDown = true;
    for (const step of steps) void runStep(step);
  }

  app.on("before-quit", (event) => {
    const main = getMainAppWindow();
    if (!main || isShutDown) return shutDown();
    event.preventDefault();
    quitWanted = true;
    main.close();
  });
  whenPersonStays(() => {
    quitWanted = false;
  });

  app.on("browser-window-created", (_event, window) => {
    // Electron closes only the windows that it found, and then waits for all: this one would keep a dead program up.
    if (isShutDown) setImmediate(() => window.isDestroyed() || window.destroy());
    window.on("closed", () => {
      // Not from inside the quit that was just refused.
      if (quitWanted && !isShutDown && !getMainAppWindow()) setImmediate(() => app.quit());
    });
    window.webContents.on("will-prevent-unload", (event) => {
      if (isShutDown) event.preventDefault();
    });
    // Windows asks nobody, and gives no time for a quit.
    window.on("session-end", shutDown);
  });
}

/** Nothing waits for a step, and one that fails doesn't keep the next from its turn. */
async function runStep(step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    log("session", `shut-down: ${step.name || "a step"} failed: ${messageOf(error)}`);
  }
}
