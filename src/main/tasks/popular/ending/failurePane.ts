// The pane of a failed run. It stays up after the run, so that the person can have the job corrected.
import type { ErrorState } from "../../../../shared/overlayState.ts";
import type { PopularTaskResult } from "../../../../shared/popularTasks.ts";
import { withFailureContext, withRefusedCorrection } from "../../../watchtower/notices/failureContext.ts";
import type { PmsScreen } from "../../screen/pmsScreen.ts";
import type { TaskRun } from "../TaskRun.ts";
import { letPersonCorrect } from "./verdicts.ts";

/** Nothing was filed of a run that the person took over, but they can teach it. */
const TAKEN_OVER = { teachable: true, bundleFiled: false, reported: false };

export async function leaveFailurePane(
  run: TaskRun,
  screen: PmsScreen,
  failed: PopularTaskResult,
  detail: string,
): Promise<void> {
  const pane = await planFailedPane(run, failed, detail);
  screen.leavePane(screen.showFailure(pane), "now");
  letPersonCorrect(run, screen, failed, () => screen.overlay.setState(pane));
}

async function planFailedPane(run: TaskRun, failed: PopularTaskResult, detail: string): Promise<ErrorState> {
  const pane = { kind: "error", detail, canRetry: false } as const;
  if (failed.scheduleReadRefusal) return { ...pane, headline: "Couldn't read the schedule" };
  const takenOver = failed.cancelReason === "teach";
  const state = { ...pane, headline: takenOver ? `${run.label} stopped` : `Couldn't complete ${run.label}` };
  const report = await run.job?.readReport();
  if (!run.coreJob) return withRefusedCorrection(state, report);
  const context = report ?? (takenOver ? TAKEN_OVER : null);
  return context ? withFailureContext(state, context) : state;
}
