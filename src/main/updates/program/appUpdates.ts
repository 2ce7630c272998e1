// The program's own updates: this is what the rest of it asks about them. An unpackaged build has none.
import { app } from "electron";
import { log, messageOf } from "../../base/log.ts";
import { TARNEL_VERSION } from "../../base/texts/version.ts";
import { every } from "../../base/time/timing.ts";
import { inflightChildCount, runtimeChildCount } from "../../engine/process/children.ts";
import { startShadowRecorder, stopShadowRecorder } from "../../learning/shadow/recorder.ts";
import { isAutomationOverlayActive } from "../../overlay/current.ts";
import { stopFilming } from "../../overlay/glass/backdrops.ts";
import { isLiveCallOverlayActive } from "../../overlay/side/liveCall.ts";
import { isRendererBusy } from "../../webApp/claims/pageClaims.ts";
import { hideUpdateCard, setUpdateCardChoiceHandler, showUpdateCard } from "../card/updateCard.ts";
import { hasRoomFor, quitToInstall } from "../installer/quitToInstall.ts";
import type { RelaunchMarker } from "../installer/relaunchState.ts";
import { deskIsIdle } from "../installer/safeMoment.ts";
import { initWebRefresh } from "../reload/webRefresh.ts";
import { countRuntimeInterpreters } from "../runtime/runtimeLocks.ts";
import { FeedWatch, pollIntervalMs } from "./FeedWatch.ts";
import { InstallLanes } from "./InstallLanes.ts";
import { type BusySignals, clampPollHours } from "./policy.ts";
import { initUpdateTelemetry, noteUpdateEventNow } from "./updateTelemetry.ts";
import { getTarnelWhatsNew, reconcileWhatsNew } from "./whatsNew.ts";

const INITIAL_CHECK_DELAY_MS = 5000;
const LANE_TICK_MS = 30_000;

const lanes = new InstallLanes({
  busySignals,
  transcribing: isRendererBusy,
  workstationIdle: deskIsIdle,
  stopRecorders: () => Promise.all([stopShadowRecorder(), stopFilming()]),
  startRecorder: () => void startShadowRecorder(),
  runtimeProcessesAlive: () => countRuntimeInterpreters(process.resourcesPath),
  runtimeChildCount,
  hasRoom: () => hasRoomFor(watch.installerPath),
  installerReady: (): Promise<boolean> => watch.installerIsAsChecked(),
  quitAndInstall: (lane, whyNot) => quitToInstall(lane, watch.installerPath, whyNot),
  showCard: showUpdateCard,
  hideCard: hideUpdateCard,
  note: noteUpdateEventNow,
});

// The client is large, and no start should wait for it.
const watch: FeedWatch = new FeedWatch(lanes, async () => (await import("./feedClient.ts")).checkFeed());

/** Set once updates are set up. */
let stopPolling: (() => void) | null = null;

export function initAppAutoUpdate(relaunch: RelaunchMarker | null): void {
  if (!app.isPackaged) return;
  initWebRefresh();
  if (process.env.CORVANE_APP_UPDATE_URL) log("app-update", `feed override: ${process.env.CORVANE_APP_UPDATE_URL}`);
  setUpdateCardChoiceHandler((choice) => lanes.choose(choice));
  initUpdateTelemetry(() => lanes.staged?.version);
  try {
    reconcileWhatsNew(TARNEL_VERSION);
  } catch (error) {
    log("app-update", `whats-new reconcile failed: ${messageOf(error)}`);
  }
  // An installer that brings the old version back would otherwise be run again and again until morning.
  const nightFailed = relaunch?.lane === "night" && getTarnelWhatsNew()?.fromVersion === TARNEL_VERSION;
  if (nightFailed) lanes.skipNight(relaunch.atMs, "install_failed");

  setTimeout(() => watch.poll(), INITIAL_CHECK_DELAY_MS).unref();
  pollFromNow();
  every(LANE_TICK_MS, () => lanes.tick());
}

/** Counts as a person's "update now" unless `skipIdle` is false. Answers one line, and never rejects. */
export async function checkNowAndMaybeInstall({ skipIdle = true } = {}): Promise<string> {
  return stopPolling ? watch.checkNow(skipIdle) : "disabled (dev build or updater unavailable)";
}

export function appUpdateInstallInFlight(): boolean {
  return lanes.installing;
}

/** Holds until the program ends. Answers the hours that were applied. */
export function setAppUpdatePollHours(hours: number): number {
  const applied = clampPollHours(hours);
  process.env.CORVANE_APP_UPDATE_CHECK_HOURS = String(applied);
  if (stopPolling) {
    pollFromNow();
    log("app-update", `poll interval set to ${applied}h`);
  }
  return applied;
}

export function busySignals(): BusySignals {
  return {
    inflightChildren: inflightChildCount(),
    liveCallOverlayActive: isLiveCallOverlayActive(),
    automationOverlayActive: isAutomationOverlayActive(),
    rendererRecording: isRendererBusy(),
  };
}

function pollFromNow(): void {
  stopPolling?.();
  stopPolling = every(pollIntervalMs(), () => void watch.poll());
}
