// The program's one reload slot, joined to the main window and to everything that says the workstation is in use.
import { powerMonitor, type WebContents } from "electron";
import { inflightChildCount } from "../../engine/process/children.ts";
import { pendingRoomListenerChecks } from "../../listener/relay/check.ts";
import { pendingAppointmentStarts } from "../../listener/relay/start.ts";
import { isAutomationOverlayActive } from "../../overlay/current.ts";
import { isLiveCallOverlayActive } from "../../overlay/side/liveCall.ts";
import { msSinceResume } from "../../platform/idleness/sleep.ts";
import { reportWatchtowerIncident } from "../../watchtower/incidents/reportIncident.ts";
import { isPageBusy } from "../../webApp/claims/busyClaims.ts";
import { isRendererRecording, micClaimLastHeldAt } from "../../webApp/claims/recordingClaims.ts";
import { whenDocumentGoes } from "../../webApp/crashedPage.ts";
import { getMainAppWindow } from "../../webApp/windows.ts";
import { GuardedReloadSlot, type ReloadOptions } from "./GuardedReloadSlot.ts";
import { type ReloadSignals, type ReloadWaitDetail, stuckIncidentReason } from "./gate.ts";

/**
 * Held weakly, so a closed window's page can still be collected.
 */
const hooked = new WeakSet<WebContents>();

const slot = new GuardedReloadSlot({
  mainPage,
  probeSignals: probeBusySignals,
  msSinceResume,
  reportStuck: reportStuckPending,
});

/**
 * The promise is dropped: what becomes of the request shows in the log and in incidents, not to
 * the caller.
 */
export function scheduleGuardedRendererReload(logLine: string, options: ReloadOptions): void {
  void slot.schedule(logLine, options);
}

export function scheduleRendererRefresh(version: string): void {
  // No deployment is named, so a page that turns out to run the newest one doesn't settle this
  // request.
  scheduleGuardedRendererReload(`engine ${version} active — reloading renderer (workstation idle)`, {
    cause: "engine",
  });
}

export function noteRendererLoaded(): void {
  slot.rendererLoaded();
}

/**
 * Looking the page up also hooks it, once per `WebContents`. That is how the slot learns that a
 * document has gone and that an answer still under way belongs to the old one. A new window brings
 * a new `WebContents`, which is hooked at its first lookup.
 */
function mainPage(): WebContents | null {
  const page = getMainAppWindow()?.webContents ?? null;
  if (page && !hooked.has(page)) {
    hooked.add(page);
    whenDocumentGoes(page, () => slot.documentChanged(page));
  }
  return page;
}

/**
 * If one source throws, the whole reading is null. The slot then waits with "no-signals" instead
 * of taking a partial reading for an idle desk.
 */
export function probeBusySignals(): ReloadSignals | null {
  try {
    // One instant for all the claims, so that a claim can't count as live in one field and lapsed
    // in another.
    const now = Date.now();
    const micHeldAt = micClaimLastHeldAt(now);
    // A microphone time later than `now`, as after the clock was set back, counts as released 0 ms
    // ago; null means that no hold is known.
    return {
      inflightChildren: inflightChildCount(),
      liveCallOverlayActive: isLiveCallOverlayActive(),
      automationOverlayActive: isAutomationOverlayActive(),
      rendererRecording: isRendererRecording(now),
      pageBusyClaim: isPageBusy(now),
      roomStartInFlight: pendingAppointmentStarts() > 0,
      roomCheckInFlight: pendingRoomListenerChecks() > 0,
      micReleasedAgoMs: micHeldAt === null ? null : Math.max(0, now - micHeldAt),
      systemIdleSeconds: powerMonitor.getSystemIdleTime(),
    };
  } catch {
    return null;
  }
}

function reportStuckPending(ageMs: number, detail: ReloadWaitDetail): void {
  reportWatchtowerIncident({
    source: "tarnel",
    errorCode: "timeout",
    lane: "renderer_reload",
    exceptionClass: "stalled",
    escalationReason: stuckIncidentReason(detail),
    durationMs: ageMs,
  });
}
