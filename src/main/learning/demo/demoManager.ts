// Teach demos: a person shows a job on screen and talks it through, and the engine learns it. `start.ts` begins one.
import { powerMonitor } from "electron";
import type { DemoStatus, DemoStopRequest, DemoStopResult } from "../../../shared/channels/clinic/learning.ts";
import { getSettings } from "../../base/settings.ts";
import { teachDemoConsented } from "../../watchtower/consentGates.ts";
import { syncTeachConsentWithSettings } from "../teachConsent.ts";
import {
  type BadMoment,
  CONSENT_GONE,
  demos,
  FELL_ASLEEP,
  OPERATION_IN_FLIGHT,
  SCREEN_LOCKED,
  SHUT_DOWN,
  SWITCHED_OFF,
  VISIT_RECORDED,
} from "./activeDemo.ts";
import { discardDemo, dropRecording, failActive } from "./endings.ts";
import { gatedDemoSweep } from "./engineCommands.ts";
import { finishRecording } from "./finish.ts";
import { purgeOrphanedAudio } from "./sessionFolder.ts";

const STARTUP_SWEEP_TIMEOUT_MS = 60_000;

export function initDemoManager(): void {
  syncTeachConsentWithSettings();
  powerMonitor.on("lock-screen", () => breakOff(SCREEN_LOCKED));
  powerMonitor.on("suspend", () => breakOff(FELL_ASLEEP));
  if (purgeOrphanedAudio() > 0) void gatedDemoSweep("startup", STARTUP_SWEEP_TIMEOUT_MS);
}

/** For a program that quits, or an engine that is replaced. Nobody is told, and the demo stays where it was. */
export function shutdownDemoManager(): void {
  demos.opPending?.abort(SHUT_DOWN);
  if (demos.active) dropRecording(demos.active);
}

/** After the settings were saved. The microphone is ours, so it doesn't wait for the engine to notice. */
export function stopDemoIfSwitchedOff(): void {
  if (teachDemoConsented(getSettings())) return;
  if (demos.opPending) demos.opPending.abort(SWITCHED_OFF);
  else if (demos.active) failActive(demos.active, CONSENT_GONE);
}

/** What a patient says must not reach the speech service. */
export function stopDemoForVisit(): void {
  breakOff(VISIT_RECORDED);
}

export async function stopDemo({ demoId, decision }: DemoStopRequest): Promise<DemoStopResult> {
  if (demos.active && demos.active.demoId !== demoId) {
    return { ok: false, demoId, error: "no matching demo is in progress" };
  }
  if (decision === "finish") return finishRecording();
  return decision === "save" ? saveDemo(demoId) : discardDemo(demoId);
}

/** From the wish to record one until it is learned or dropped. */
export function isDemoUnderWay(): boolean {
  return demos.active !== null || demos.opPending !== null;
}

export function getDemoStatus(): DemoStatus {
  const demo = demos.active;
  return {
    active: demo !== null,
    demoId: demo?.demoId ?? null,
    state: demo?.state ?? null,
    task: demo?.task ?? null,
    startedAtMs: demo?.startedAtMs ?? null,
    eventCount: demo?.eventCount ?? 0,
    micLevel: demo?.capture?.micLevel() ?? null,
    preview: null,
    error: null,
    ...(demo && { recentFeed: demo.feed.snapshot() }),
  };
}

/** One that was shown to its end is learned all the same. */
function breakOff(why: BadMoment): void {
  if (!demos.active) demos.opPending?.abort(why);
  else if (!demos.active.stopRequested) failActive(demos.active, `recording stopped: ${why.message}`);
}

/** A finish has saved the skill already: this only says so again. */
function saveDemo(demoId: string): DemoStopResult {
  if (demos.opPending) return { ok: false, demoId, error: OPERATION_IN_FLIGHT };
  if (demos.lastCompleted?.demoId !== demoId) return { ok: false, demoId, error: "no demo is ready to save" };
  return { ok: true, ...demos.lastCompleted };
}
