// What the person is shown of a walk through today's charts that failed, and what they can do about it.
import { IPC } from "../../../../shared/channels/index.ts";
import type { ErrorState } from "../../../../shared/chrome/overlayState.ts";
import { textOr } from "../../../../shared/json.ts";
import type { CoreJobIdentity } from "../../../../shared/runs/coreJobs.ts";
import { within } from "../../../base/time/timing.ts";
import { describeScheduleRefusal } from "../../../engine/rows/schedule/schedulePanes.ts";
import type { ParsedSchedule } from "../../../engine/rows/schedule/scheduleSidecar.ts";
import { correctionLadderOwnsOverlay } from "../../../overlay/waits/corrections.ts";
import { letPersonCorrect } from "../../../tasks/corrections/chooser.ts";
import type { FinishedJob } from "../../../tasks/corrections/finishedJob.ts";
import type { PmsScreen } from "../../../tasks/screen/pmsScreen.ts";
import { STOPPED_RUN_REPORT, stoppedDetail } from "../../../tasks/screen/stoppedRun.ts";
import { withFailureContext } from "../../../watchtower/notices/failureContext.ts";
import { reportCuaRunFailure } from "../../../watchtower/notices/reportRunFailure.ts";
import { mintRunId } from "../../../watchtower/runIds.ts";
import { broadcast } from "../../../webApp/broadcast.ts";
import type { ScreenPms } from "../screenPms.ts";
import { CHART_WALK_TASK, type EngineWalk } from "./engineWalk.ts";

const ERROR_PANE_HANDBACK_MS = 3 * 60_000;
/** A call's card has no button that the person could press. */
const CALL_HANDBACK_MS = 4000;
const ALREADY_SHARED = "We've already shared the diagnostic with our team automatically.";

export interface FailedWalk extends EngineWalk {
  schedule: ParsedSchedule;
  /** The day's appointments were read, but nobody's chart. */
  withoutCharts: boolean;
}

/** Shows why a walk failed until the person wants another try; rejects when they don't, don't answer or aren't asked. */
export async function untilRetry(pms: ScreenPms, screen: PmsScreen, failed: FailedWalk): Promise<void> {
  const { headline, detail, note } = wordFailure(pms, screen, failed);
  const failure = new Error(`${headline}\n\n${detail}`);
  if (pms.asksNobody) throw failure;
  if (pms.coreJob && !failed.result.cancelled) {
    broadcast(IPC.EVENT_AUTOMATION_ERROR_REPORTED, {
      source: pms.descriptor.id,
      headline,
      userDetail: detail,
      technicalDetail: technicalDetail(failed),
      ...(failed.logFolder && { agenticLogPath: failed.logFolder }),
      timestamp: new Date().toISOString(),
    });
  }
  screen.endSteps();
  const told = await paneWithContext(pms, failed, {
    kind: "error",
    headline,
    canRetry: true,
    ...(failed.result.cancelled && { stopped: true }),
  });
  let pane = { ...told, detail: [detail, told.bundleFiled ? ALREADY_SHARED : note].filter(Boolean).join("\n\n") };
  const answered = screen.showFailure(pane);
  const repaintFailure = () => screen.overlay.setState(pane);
  const job = failed.schedule.scheduleReadRefusal ? null : pms.coreJob;
  letPersonCorrect(job && { ...finishedWalk(pms, job, screen), runId: "", reported: pane.reported, repaintFailure });
  const handBackMs = screen.overlay.supportsSettle ? ERROR_PANE_HANDBACK_MS : CALL_HANDBACK_MS;
  const answer = await within(answered, handBackMs, "parked");
  if (answer === "retry") return;
  if (answer === "parked") {
    pane = { ...pane, canRetry: false };
    if (!correctionLadderOwnsOverlay()) repaintFailure();
    screen.leavePane(answered, "now");
  }
  throw failure;
}

interface FailureWords {
  headline: string;
  detail: string;
  /** What only the pane adds. */
  note?: string;
}

function wordFailure(pms: ScreenPms, screen: PmsScreen, { result, schedule, logFolder }: FailedWalk): FailureWords {
  if (result.cancelled) {
    return { headline: "Chart sync stopped", detail: stoppedDetail(screen) };
  }
  if (schedule.scheduleReadRefusal) {
    return {
      headline: "Couldn't read today's schedule",
      detail: describeScheduleRefusal(schedule.scheduleReadRefusal, pms.descriptor.displayName),
    };
  }
  const logs = logFolder && `Debug logs (screenshots + the agent's step-by-step reasoning):\n${logFolder}`;
  return { ...pms.friendlyError(result), note: pms.coreJob ? undefined : (logs ?? undefined) };
}

function technicalDetail({ result }: FailedWalk): string {
  const reason = result.summary?.escalation_reason;
  return textOr(reason, result.detail);
}

async function paneWithContext(pms: ScreenPms, failed: FailedWalk, pane: ErrorState): Promise<ErrorState> {
  if (!pms.coreJob || failed.schedule.scheduleReadRefusal) return pane;
  const report = (await failed.readReport()) ?? (failed.withoutCharts ? await reportMissingCharts(pms, failed) : null);
  const context = report ?? (failed.result.cancelled ? STOPPED_RUN_REPORT : null);
  return context ? withFailureContext(pane, context) : pane;
}

function reportMissingCharts(pms: ScreenPms, { result }: FailedWalk) {
  const { headline, detail } = pms.friendlyError(result);
  return reportCuaRunFailure({
    runId: mintRunId(),
    taskId: CHART_WALK_TASK,
    pmsId: pms.pmsId,
    errorCode: "contract_fail",
    detail: `${headline} — ${detail}`,
    stderrTail: "",
  });
}

export function finishedWalk(pms: ScreenPms, job: CoreJobIdentity, { overlay }: PmsScreen): Omit<FinishedJob, "runId"> {
  return {
    overlay,
    pmsId: pms.pmsId,
    taskId: CHART_WALK_TASK,
    plannerTaskId: job.plannerTaskId,
    displayName: pms.descriptor.displayName,
    receiptId: null,
    observed: [],
  };
}
