// The web app's page stays open for days. This watches for a new deployment, and hands its reload to the slot.
import type { WebContents } from "electron";
import { httpRequest } from "../../base/http.ts";
import { log, messageOf } from "../../base/log.ts";
import { withTimeout } from "../../base/time/timing.ts";
import { reportWatchtowerIncident } from "../../watchtower/incidents/reportIncident.ts";
import { appTargetBase } from "../../webApp/origin.ts";
import { getMainAppWindow } from "../../webApp/windows.ts";
import { createWebRefreshTickState, deploymentIdFromResponse, nextPollDelayMs, runPollTick } from "./deploymentPoll.ts";
import { noteRendererLoaded, scheduleGuardedRendererReload } from "./rendererRefresh.ts";

const INITIAL_POLL_DELAY_MS = 60_000;
const FETCH_TIMEOUT_MS = 30_000;
/** For a request that doesn't heed its abort. */
const HARD_TIMEOUT_MS = FETCH_TIMEOUT_MS + 5000;

/**
 * Lives across ticks: the baseline and the streak of failures build up in it.
 */
const state = createWebRefreshTickState();
const hooked = new WeakSet<WebContents>();
let timer: NodeJS.Timeout | undefined;
/**
 * Kept for the incident, which is sent after the failing request is over. A response clears it, so
 * a streak that ends with a response lacking an id has no class.
 */
let lastErrorClass: string | undefined;

export function initWebRefresh(): void {
  // `timer` stays set after it fires, so a second call does nothing for as long as the program
  // runs.
  if (timer) return;
  pollIn(INITIAL_POLL_DELAY_MS);
  hookMainPage();
}

/**
 * Clearing first keeps one timer, though polls also come from page loads. Unreferenced, it doesn't
 * keep the process alive.
 */
function pollIn(ms: number): void {
  clearTimeout(timer);
  timer = setTimeout(poll, ms).unref();
}

async function poll(): Promise<void> {
  try {
    // The window may have been opened or replaced since the last tick.
    hookMainPage();
    await runPollTick(state, {
      observe: observeDeploymentId,
      scheduleReload: (logLine, deploymentId) => scheduleGuardedRendererReload(logLine, { cause: "web", deploymentId }),
      reportFailureStreak: reportObserveFailureStreak,
    });
  } catch (error) {
    log("web-refresh", `tick failed: ${messageOf(error)}`);
  }
  // Outside the `try`, so that a failed tick still sets the next one.
  pollIn(nextPollDelayMs(state.baselineId));
}

function hookMainPage(): void {
  const page = getMainAppWindow()?.webContents;
  if (!page || hooked.has(page)) return;
  hooked.add(page);
  // Fires for each later load of this page too: the deployment is asked for at once, and the slot
  // can check again what the page now runs.
  page.on("did-finish-load", () => {
    void poll();
    noteRendererLoaded();
  });
}

/**
 * A failure becomes null, which `runPollTick` counts towards its streak, so an outage doesn't
 * throw. HEAD is enough, as the id is read from the headers.
 */
async function observeDeploymentId(): Promise<string | null> {
  try {
    const asked = httpRequest(appTargetBase(), {
      method: "HEAD",
      headers: { "cache-control": "no-cache", pragma: "no-cache" },
      timeoutMs: FETCH_TIMEOUT_MS,
    });
    const tooLate = `deployment-id HEAD timed out after ${HARD_TIMEOUT_MS}ms`;
    const { headers } = await withTimeout(asked, HARD_TIMEOUT_MS, tooLate);
    lastErrorClass = undefined;
    return deploymentIdFromResponse(headers);
  } catch (error) {
    lastErrorClass = (error instanceof Error && error.name) || "Error";
    log("web-refresh", `poll failed (tick skipped): ${messageOf(error)}`);
    return null;
  }
}

function reportObserveFailureStreak(): void {
  reportWatchtowerIncident({
    source: "tarnel",
    errorCode: "network",
    lane: "web_refresh",
    exceptionClass: lastErrorClass,
  });
}
