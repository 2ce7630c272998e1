// The pane of a failed run. It stays up after the run, so that the person can have the job corrected.
import type { ErrorState } from "../../../../shared/chrome/overlayState.ts";
import type { PopularTaskResult } from "../../../../shared/runs/popularTasks.ts";
import { withFailureContext, withRefusedCorrection } from "../../../watchtower/notices/failureContext.ts";
import { letPersonCorrect } from "../../corrections/chooser.ts";
import type { PmsScreen } from "../../screen/pmsScreen.ts";
import { STOPPED_RUN_REPORT } from "../../screen/stoppedRun.ts";
import type { TaskRun } from "../TaskRun.ts";
import { correctionOf } from "./verdicts.ts";

export async function leaveFailurePane(
  run: TaskRun,
  screen: PmsScreen,
  failed: PopularTaskResult,
  detail: string,
): Promise<void> {
  const pane = await planFailedPane(run, failed, detail);
  screen.leavePane(screen.showFailure(pane), "now");
  letPersonCorrect(correctionOf(run, screen, failed, pane));
}

async function planFailedPane(run: TaskRun, failed: PopularTaskResult, detail: string): Promise<ErrorState> {
  const pane = { kind: "error", detail, canRetry: false } as const;
  if (failed.scheduleReadRefusal) return { ...pane, headline: "Couldn't read the schedule" };
  const takenOver = failed.cancelReason === "teach";
  const state = { ...pane, headline: takenOver ? `${run.label} stopped` : `Couldn't complete ${run.label}` };
  const report = await run.job?.readReport();
  if (!run.coreJob) return withRefusedCorrection(state, report);
  const context = report ?? (takenOver ? STOPPED_RUN_REPORT : null);
  return context ? withFailureContext(state, context) : state;
}
