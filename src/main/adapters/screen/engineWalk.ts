import { log } from "../../base/log.ts";
import { extractAgenticLogPath, parsePrefsApplied, parsePrefsInEffect } from "../../engine/output/stepLines.ts";
import { noteCancelledChild } from "../../engine/process/children.ts";
import { createFailureReportLatch, type FailureReportLatch } from "../../engine/run/failureReportLatch.ts";
import { registerLiveTeachRun } from "../../engine/run/liveTeachRun.ts";
import type { WarmupSequence } from "../../engine/warmup/warmupSteps.ts";
import { type ExportResult, runImportTodaysChartsWorkflow } from "../../engine/workflows.ts";
import { killProcessTree } from "../../platform/processes.ts";
import { consumeArmedTrialFor } from "../../preferences/trials.ts";
import type { SettleInput } from "../../tasks/settle/settleFlow.ts";
import type { PmsScreen } from "./pmsScreen.ts";
import { StepTimeline } from "./StepTimeline.ts";
import type { ScreenPms } from "./screenPms.ts";

export const CHART_WALK_TASK = "import-todays-charts";

const DRIVING_LABEL = "Going through today's appointments";
const TODAYS_CHARTS_TIMEOUT_MS = 10 * 60_000;
/** How long the last step before the engine's first word is shown at least. */
const LAST_WARMUP_STEP_MS = 1000;

/** What one walk of the engine left, and what it said on the way. */
export interface EngineWalk {
  result: ExportResult;
  outputPath: string;
  /** The folder of the engine's own log. */
  logFolder: string | null;
  /** The correction that was tried out, and what the engine made of it. */
  check: Pick<SettleInput, "checking" | "checkingInEffect" | "checkingApplied"> | null;
  readReport: FailureReportLatch["read"];
}

/** Runs the engine once. Its first word ends the warm-up; a later try has none and shows the work at once. */
export async function runEngineWalk(
  pms: ScreenPms,
  screen: PmsScreen,
  outputPath: string,
  warmup: WarmupSequence | null,
): Promise<EngineWalk> {
  const { pmsId, coreJob } = pms;
  const timeline = new StepTimeline({
    id: "driving",
    title: DRIVING_LABEL,
    showsTurns: coreJob !== null,
    show: screen.showSteps,
  });
  const report = createFailureReportLatch();
  const checking = coreJob && consumeArmedTrialFor(coreJob.plannerTaskId, pmsId);
  if (checking) log("adjustments", `armed check rides this chart walk (pref ${checking})`);
  let logFolder: string | null = null;
  let prefsInEffect: string[] = [];
  let prefsApplied: string[] | null = null;
  let spoke = false;
  let endLiveTeach = () => {};

  const env = {
    CORVANE_REQUIRE_SIGNOFF: "false",
    ...(checking && { CORVANE_AGENT_PREFS_TRIAL: checking }),
    ...(coreJob && { CORVANE_CUA_STREAM_DELTAS: "1" }),
  };
  const options = screen.engineOptions(env, (line) => {
    logFolder = extractAgenticLogPath(line) ?? logFolder;
    prefsInEffect = parsePrefsInEffect(line) ?? prefsInEffect;
    prefsApplied = parsePrefsApplied(line) ?? prefsApplied;
    if (!spoke) warmup?.finalizeAfterMinDisplay(LAST_WARMUP_STEP_MS, (steps) => timeline.start(steps));
    spoke = true;
    timeline.read(line);
  });

  await screen.takeMouse();
  if (warmup) warmup.pushCurrentSteps();
  else timeline.start();
  try {
    const result = await runImportTodaysChartsWorkflow({
      ...options,
      pmsId,
      pmsVersion: pms.version,
      outputPath,
      focusHwnd: screen.hwnd ?? undefined,
      timeoutMs: TODAYS_CHARTS_TIMEOUT_MS,
      onRunFailureReport: report.onReport,
      onChildSpawned(child) {
        options.onChildSpawned(child);
        if (!coreJob) return;
        endLiveTeach = registerLiveTeachRun({
          runId: `live_${CHART_WALK_TASK}_${Date.now()}`,
          taskId: CHART_WALK_TASK,
          pmsId,
          currentStep: () => timeline.lastStep,
          killForTeach() {
            noteCancelledChild(child, "teach");
            killProcessTree(child);
          },
        });
      },
    });
    if (logFolder) log("tarnel", `agentic log dir: ${logFolder}`);
    const check = checking && {
      checking,
      checkingInEffect: prefsInEffect.includes(checking),
      checkingApplied: prefsApplied && (prefsApplied as string[]).includes(checking),
    };
    return { result, outputPath, logFolder, check: check || null, readReport: report.read };
  } finally {
    endLiveTeach();
    warmup?.cleanup();
    timeline.close();
  }
}
