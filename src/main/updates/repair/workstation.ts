// What a repair asks of the rest of the program: whether it is free, a notice on screen, and an empty runtime.
import { BrowserWindow } from "electron";
import { messageOf } from "../../base/log.ts";
import { killAllInflightChildren } from "../../engine/process/children.ts";
import { getDemoStatus, shutdownDemoManager } from "../../learning/demo/demoManager.ts";
import { stopShadowRecorder } from "../../learning/shadow/recorder.ts";
import { openAutomationOverlay } from "../../overlay/openAutomationOverlay.ts";
import { deskIsIdle } from "../installer/safeMoment.ts";
import { appUpdateInstallInFlight, busySignals } from "../program/appUpdates.ts";
import { countRuntimeProcesses, releaseCuaRuntimeLocks } from "../runtime/runtimeLocks.ts";
import { logRepair } from "./outcome.ts";
import type { RepairNotice } from "./Reinstall.ts";

const REPAIR_NOTICE_COPY =
  "Corvane is repairing its installation. This takes about a minute, and Corvane will reopen by itself.";

/**
 * The first match wins, so with a run and a recording both active the reason is automation_run.
 * The repair's notice is itself an automation overlay, and ownNoticeUp keeps it from blocking its
 * own repair.
 */
export function repairBusyReason({ ownNoticeUp }: { ownNoticeUp: boolean }): string | null {
  try {
    const now = busySignals();
    if (now.inflightChildren !== 0) return "automation_run";
    if (now.liveCallOverlayActive) return "live_call";
    if (getDemoStatus().active) return "teach_demo";
    if (now.rendererRecording) return "recording";
    if (appUpdateInstallInFlight()) return "app_update_installing";
    if (now.automationOverlayActive && !ownNoticeUp) return "automation_card";
    return tarnelWindowInUse() ? "tarnel_in_use" : null;
  } catch {
    // When the state can't be told, the program counts as busy.
    return "probe_error";
  }
}

export function showNotice(): RepairNotice | null {
  try {
    const overlay = openAutomationOverlay(undefined, { cursorRing: false });
    try {
      overlay.setState({ kind: "success", headline: REPAIR_NOTICE_COPY, detail: REPAIR_NOTICE_COPY });
    } catch (error) {
      // The overlay is open even if its text failed, so the handle is still returned for the
      // caller to close it. Null means that no overlay opened.
      logRepair(`notice setState failed: ${briefly(error)}`);
    }
    return { stillOurs: overlay.isOwner, close: overlay.destroyIfOwner };
  } catch (error) {
    logRepair(`notice failed: ${briefly(error)}`);
    return null;
  }
}

/** Whether nothing runs from the runtime afterwards. */
export async function endEngineChildren(): Promise<boolean> {
  // What could start or hold engine processes is stopped first, and the sweep then deals with what
  // remains. A step that fails doesn't hold up the next.
  await step("in-flight children", killAllInflightChildren);
  await step("shadow recorder", stopShadowRecorder);
  await step("teach demo", shutdownDemoManager);
  const swept = await step("runtime sweep", () => releaseCuaRuntimeLocks(process.resourcesPath));
  const left = countRuntimeProcesses(process.resourcesPath);
  if (left !== 0) logRepair(`cleanup: runtime not quiet (sweep=${swept === true}, left=${left ?? "unknown"})`);
  // Only the count decides: a failed sweep with 0 left passes, while an unknown count is not 0 and
  // gives false.
  return left === 0;
}

function tarnelWindowInUse(): boolean {
  // A window left focused on an idle desk doesn't count as in use.
  return Boolean(BrowserWindow.getFocusedWindow()) && !deskIsIdle();
}

async function step(name: string, work: () => unknown): Promise<unknown> {
  try {
    // The await inside the try also catches a rejected promise, not just a direct throw.
    return await work();
  } catch (error) {
    logRepair(`cleanup: ${name} failed (${briefly(error)})`);
    return null;
  }
}

function briefly(error: unknown): string {
  return messageOf(error).slice(0, 120);
}
