import { log } from "../../../base/log.ts";
import { extractAgenticLogPath } from "../../../engine/output/stepLines.ts";
import type { WarmupSequence } from "../../../engine/warmup/warmupSteps.ts";
import { type ExportResult, runImportTodaysChartsWorkflow } from "../../../engine/workflows.ts";
import { JobRun } from "../../../tasks/screen/JobRun.ts";
import type { PmsScreen } from "../../../tasks/screen/pmsScreen.ts";
import { StepTimeline } from "../../../tasks/screen/StepTimeline.ts";
import type { ScreenPms } from "../screenPms.ts";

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
  prefsInEffect: JobRun["prefsInEffect"];
  check: JobRun["check"];
  readReport: JobRun["readReport"];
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
  const job = new JobRun({ taskId: CHART_WALK_TASK, pmsId, timeline, checksFor: coreJob, teachable: coreJob !== null });
  let logFolder: string | null = null;
  let spoke = false;

  const env = { CORVANE_REQUIRE_SIGNOFF: "false", ...(coreJob && { CORVANE_CUA_STREAM_DELTAS: "1" }) };
  const read = (line: string) => {
    logFolder = extractAgenticLogPath(line) ?? logFolder;
    if (!spoke) warmup?.finalizeAfterMinDisplay(LAST_WARMUP_STEP_MS, (steps) => timeline.start(steps));
    spoke = true;
    timeline.read(line);
  };

  await screen.takeMouse();
  if (warmup) warmup.pushCurrentSteps();
  else timeline.start();
  try {
    const result = await job.drive(screen, { env, read }, (options) =>
      runImportTodaysChartsWorkflow({
        ...options,
        pmsId,
        pmsVersion: pms.version,
        outputPath,
        focusHwnd: screen.hwnd ?? undefined,
        timeoutMs: TODAYS_CHARTS_TIMEOUT_MS,
      }),
    );
    if (logFolder) log("tarnel", `agentic log dir: ${logFolder}`);
    const { prefsInEffect, check, readReport } = job;
    return { result, outputPath, logFolder, prefsInEffect, check, readReport };
  } finally {
    warmup?.cleanup();
  }
}
