import { coreJobFor } from "../../../shared/runs/coreJobs.ts";
import { despite } from "../../base/despite.ts";
import { log, messageOf } from "../../base/log.ts";
import { getSettings } from "../../base/settings.ts";
import { teachDemoConsented } from "../../watchtower/consentGates.ts";
import { armCorrectionForRunEnd } from "../ports.ts";

/** A run on the screen that a person may take over to show the agent how it is done. */
export interface LiveTeachRun {
  runId: string;
  taskId: string;
  pmsId: string;
  currentStep(): number | null;
  killForTeach(): void;
}

let live: LiveTeachRun | null = null;

/** The run registered last is the one that can be taken over; answers how to withdraw it. */
export function registerLiveTeachRun(run: LiveTeachRun): () => void {
  live = run;
  return () => {
    if (live === run) live = null;
  };
}

export function hasLiveRun(): boolean {
  return live !== null;
}

export function liveTeachAvailable(): boolean {
  return live !== null && teachDemoConsented(getSettings());
}

export function liveRunIsCorrectable(): boolean {
  return live !== null && coreJobFor(live.taskId) !== null;
}

/** Ends the live run, so that the person can say at its end what went wrong; whether there was one to correct. */
export function endLiveRunForCorrection(): boolean {
  if (!live || !liveTeachAvailable() || !liveRunIsCorrectable()) return false;
  const { runId, taskId, pmsId } = live;
  const n = live.currentStep();
  const step = n !== null && Number.isInteger(n) && n >= 1 && n <= 999 ? n : null;
  try {
    if (!armCorrectionForRunEnd({ runId, taskId, pmsId, step, code: "user_reported" })) return false;
  } catch (error) {
    log("teachTakeover", `could not arm the chooser: ${messageOf(error)}`);
    return false;
  }
  live.killForTeach();
  return true;
}

/** A demonstration needs the screen for itself; whether a run had to end for it. */
export function noteDemoStarting(): boolean {
  const run = live;
  live = null;
  despite("teachTakeover", "takeover kill failed", () => run?.killForTeach());
  return run !== null;
}
