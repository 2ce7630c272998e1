import type { CoreJobIdentity } from "../../../shared/runs/coreJobs.ts";
import { log } from "../../base/log.ts";
import { parsePrefsApplied, parsePrefsInEffect } from "../../engine/output/stepLines.ts";
import { noteCancelledChild } from "../../engine/process/children.ts";
import type { CuaRunOptions } from "../../engine/run/command.ts";
import { createFailureReportLatch } from "../../engine/run/ending/failureReportLatch.ts";
import { registerLiveTeachRun } from "../../engine/run/liveTeachRun.ts";
import { getCuaVersionInfo } from "../../engine/version/versionInfo.ts";
import { killProcessTree } from "../../platform/processes.ts";
import { noteCheckArmed, noteTriedWith } from "../../preferences/ledgers/adjustments.ts";
import { consumeArmedTrialFor } from "../../preferences/trials.ts";
import { discardArmedCorrection } from "../corrections/chooser.ts";
import type { PmsScreen, ScreenEngineOptions } from "./pmsScreen.ts";
import type { StepTimeline } from "./StepTimeline.ts";

interface Job {
  taskId: string;
  pmsId: string;
  timeline: StepTimeline;
  /** A correction that the caller wants tried. */
  trialPrefId?: string;
  /** Without one, a correction of this job that waits for its check is tried. */
  checksFor: CoreJobIdentity | null;
  /** A person may take the run over to teach. */
  teachable: boolean;
}

/** The correction that a run tried out, and what the engine made of it. */
interface RunCheck {
  checking: string;
  checkingInEffect: boolean;
  /** Null when the engine did not say what it applied. */
  checkingApplied: boolean | null;
}

type JobEngineOptions = ScreenEngineOptions & Required<Pick<CuaRunOptions, "onRunFailureReport">>;

/** One engine run of a job that the clinic has a say in: by its rules, by a correction on trial, or by taking over. */
export class JobRun {
  prefsInEffect: string[] = [];
  /** Null when the engine did not say. */
  prefsApplied: string[] | null = null;
  readonly #job: Job;
  readonly #report = createFailureReportLatch();
  #trialPrefId: string | null = null;

  constructor(job: Job) {
    this.#job = job;
  }

  get check(): RunCheck | null {
    const checking = this.#trialPrefId;
    if (!checking) return null;
    return {
      checking,
      checkingInEffect: this.prefsInEffect.includes(checking),
      checkingApplied: this.prefsApplied?.includes(checking) ?? null,
    };
  }

  /** What became of a failed run's report. */
  readonly readReport = this.#report.read;

  /** Has `start` run the engine, at once. A check that waits is used up only if the engine starts. `read` gets the engine's other lines. */
  async drive<T>(
    screen: PmsScreen,
    { env, read }: { env: Record<string, string>; read(line: string): void },
    start: (options: JobEngineOptions) => Promise<T>,
  ): Promise<T> {
    const { taskId, pmsId, timeline, teachable, trialPrefId } = this.#job;
    // A chooser that waited for the end of an earlier run must not open at this one's.
    discardArmedCorrection();
    // Where no card can ask about it, nobody would see it tried.
    const armedCheck = trialPrefId || !screen.overlay.supportsSettle ? null : this.#takeArmedCheck();
    this.#trialPrefId = trialPrefId || armedCheck;
    if (this.#trialPrefId) noteTriedWith(this.#trialPrefId, getCuaVersionInfo().running);
    const trial = this.#trialPrefId && { CORVANE_AGENT_PREFS_TRIAL: this.#trialPrefId };
    const options = screen.engineOptions({ ...env, ...trial }, (line) => {
      this.prefsInEffect = parsePrefsInEffect(line) ?? this.prefsInEffect;
      this.prefsApplied = parsePrefsApplied(line) ?? this.prefsApplied;
      read(line);
    });
    let started = false;
    let endLiveTeach = () => {};
    try {
      return await start({
        ...options,
        onRunFailureReport: this.#report.onReport,
        onChildSpawned(child) {
          options.onChildSpawned(child);
          started = child.pid !== undefined;
          if (!teachable) return;
          endLiveTeach = registerLiveTeachRun({
            runId: `live_${taskId}_${Date.now()}`,
            taskId,
            pmsId,
            currentStep: () => timeline.lastStep,
            killForTeach() {
              noteCancelledChild(child, "teach");
              killProcessTree(child);
            },
          });
        },
      });
    } finally {
      if (armedCheck && !started) noteCheckArmed(armedCheck);
      endLiveTeach();
      timeline.close();
    }
  }

  #takeArmedCheck(): string | null {
    const { checksFor, taskId, pmsId } = this.#job;
    const prefId = checksFor && consumeArmedTrialFor(checksFor.plannerTaskId, pmsId);
    if (prefId) log("adjustments", `armed check rides this run (${taskId}, pref ${prefId})`);
    return prefId;
  }
}
