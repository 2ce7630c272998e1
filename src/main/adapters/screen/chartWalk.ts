import { IPC } from "../../../shared/channels/index.ts";
import type { CoreJobIdentity } from "../../../shared/coreJobs.ts";
import { textOr } from "../../../shared/json.ts";
import type { ErrorState } from "../../../shared/overlayState.ts";
import type { Patient } from "../../../shared/patients.ts";
import { chartsTempDir, discardFiles } from "../../base/folders.ts";
import { log } from "../../base/log.ts";
import { within } from "../../base/timing.ts";
import { measureCapture } from "../../engine/handOff/measureCapture.ts";
import { probePMSAvailability } from "../../engine/handOff/presence.ts";
import { parseChartsJsonl } from "../../engine/rows/chartRows.ts";
import { emptyDayRoster, ROSTER_TTL_MS, type RosterCache, rosterAfterWalk } from "../../engine/rows/rosterCache.ts";
import {
  chartWalkSuccessPane,
  describeScheduleRefusal,
  emptyDayPane,
  unfinishedWalkPane,
} from "../../engine/rows/schedulePanes.ts";
import { isEmptyDayRead, type ParsedSchedule, parseSchedulesJson } from "../../engine/rows/scheduleSidecar.ts";
import { createWarmupSequence, type WarmupSequence } from "../../engine/warmup/warmupSteps.ts";
import { chartsJsonlPath, scheduleSidecarPath } from "../../engine/workflows.ts";
import { correctionLadderOwnsOverlay } from "../../overlay/waits/corrections.ts";
import { letPersonCorrect } from "../../tasks/corrections/chooser.ts";
import type { FinishedJob } from "../../tasks/corrections/finishedJob.ts";
import { type PmsScreen, withPmsScreen } from "../../tasks/screen/pmsScreen.ts";
import { STOPPED_RUN_REPORT, stoppedDetail } from "../../tasks/screen/stoppedRun.ts";
import { mintSettleRunId, runSettleFlow } from "../../tasks/settle/settleFlow.ts";
import { withFailureContext } from "../../watchtower/notices/failureContext.ts";
import { reportCuaRunFailure } from "../../watchtower/notices/reportRunFailure.ts";
import { mintRunId } from "../../watchtower/runIds.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { CHART_WALK_TASK, type EngineWalk, runEngineWalk } from "./engineWalk.ts";
import type { ScreenPms } from "./screenPms.ts";

const ERROR_PANE_HANDBACK_MS = 3 * 60_000;
/** A pane that asks for something stays longer. */
const LONG_PANE_MS = 5000;
const ALREADY_SHARED = "We've already shared the diagnostic with our team automatically.";

/** What the adapter remembers of today, and who hears of it. */
interface Roster {
  current(): RosterCache | null;
  remember(roster: RosterCache): void;
  announce(patientCount: number): void;
}

interface FailedWalk extends EngineWalk {
  schedule: ParsedSchedule;
  /** The day's appointments were read, but nobody's chart. */
  withoutCharts: boolean;
}

/**
 * Lets the engine go through today's schedule in the practice software's own window and read the chart of everyone on
 * it. Rejects with what the last pane said when the person gives up on a walk that failed.
 */
export async function walkTodaysCharts(pms: ScreenPms, roster: Roster): Promise<Patient[]> {
  const availability = probePMSAvailability(pms.exeNameWithoutExt, pms.mockTitlePattern);
  if (availability === "none") throw new Error(pms.notRunningMessage);
  const work = { pauseLabel: pms.pauseLabel, echoTag: pms.echoTag, availability };
  return withPmsScreen(pms, work, async (screen) => {
    const warmup = createWarmupSequence({ setSteps: screen.showSteps });
    try {
      let end = await walkOnce(pms, roster, screen, warmup);
      while (!Array.isArray(end)) {
        await untilRetry(pms, screen, end);
        end = await walkOnce(pms, roster, screen, null);
      }
      return end;
    } finally {
      warmup.cleanup();
    }
  });
}

/** Answers the patients of a walk that went well, and has shown so. */
async function walkOnce(
  pms: ScreenPms,
  roster: Roster,
  screen: PmsScreen,
  warmup: WarmupSequence | null,
): Promise<Patient[] | FailedWalk> {
  const outputPath = chartsJsonlPath(chartsTempDir(), pms.outputPrefix);
  try {
    const walk = await runEngineWalk(pms, screen, outputPath, warmup);
    return await readWalk(pms, roster, screen, walk);
  } finally {
    discardFiles(outputPath, scheduleSidecarPath(outputPath));
  }
}

async function readWalk(
  pms: ScreenPms,
  roster: Roster,
  screen: PmsScreen,
  walk: EngineWalk,
): Promise<Patient[] | FailedWalk> {
  const { id, displayName } = pms.descriptor;
  const { output_path: chartsPath, cancelled: stopped = false, success } = walk.result;
  const schedule = await parseSchedulesJson(
    scheduleSidecarPath(chartsPath ?? walk.outputPath),
    measureCapture(screen.hwnd),
  );
  const day = `(observedDate=${schedule.observedDate ?? "?"})`;

  if (!stopped && isEmptyDayRead(schedule)) {
    log("tarnel", `${pms.resultName}: today's column is EMPTY ${day} — reporting an empty day, not a failure`);
    roster.remember(emptyDayRoster(schedule));
    await screen.showSuccess(emptyDayPane(displayName, schedule.observedDate));
    return [];
  }

  const patients = chartsPath ? await parseChartsJsonl(chartsPath, id, pms.mapStatus) : [];
  const { appointments, scheduleReadRefusal: refusal } = schedule;
  const counts = `patients=${patients.length} appointments=${appointments.length}`;
  const refused = refusal ? ` scheduleRefused=${refusal.reason}` : "";
  log("tarnel", `${pms.resultName}: ${counts} observedDate=${schedule.observedDate ?? "?"}${refused}`);

  const foundSomething = chartsPath !== null && patients.length + appointments.length > 0;
  if (foundSomething)
    roster.remember(
      rosterAfterWalk(roster.current(), { patients, schedule, stopped: stopped || !success }, ROSTER_TTL_MS),
    );
  if (foundSomething && !stopped) roster.announce(patients.length);
  if (patients.length === 0 || stopped) {
    return { ...walk, schedule, withoutCharts: foundSomething && !stopped };
  }

  const pane = success
    ? chartWalkSuccessPane(patients.length, schedule, displayName)
    : unfinishedWalkPane(patients.length, walk.result.detail, describeScheduleRefusal(refusal, displayName));
  // A walk that broke off proves no correction, and a call's card has no buttons to approve one.
  const check = success && screen.overlay.supportsSettle ? walk.check : null;
  if (pane.incomplete) await screen.showSuccess(pane, LONG_PANE_MS);
  else if (!check) await screen.showSuccess(pane);
  if (check) settleCheckedWalk(pms, screen, check);
  return patients;
}

/** Shows why a walk failed until the person wants another try; rejects when they don't, or don't answer. */
async function untilRetry(pms: ScreenPms, screen: PmsScreen, failed: FailedWalk): Promise<void> {
  const { headline, detail, note } = wordFailure(pms, screen, failed);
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
  let pane = { ...told, detail: [detail, told.reported ? ALREADY_SHARED : note].filter(Boolean).join("\n\n") };
  const answered = screen.showFailure(pane);
  const repaintFailure = () => screen.overlay.setState(pane);
  const job = failed.schedule.scheduleReadRefusal ? null : pms.coreJob;
  letPersonCorrect(job && { ...finishedWalk(pms, job, screen), runId: "", repaintFailure });
  const answer = await within(answered, ERROR_PANE_HANDBACK_MS, "parked");
  if (answer === "retry") return;
  if (answer === "parked") {
    pane = { ...pane, canRetry: false };
    if (!correctionLadderOwnsOverlay()) repaintFailure();
    screen.leavePane(answered, "now");
  }
  throw new Error(`${headline}\n\n${detail}`);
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

/** The patients are there at once; the card that asks about the correction stays until it is answered. */
function settleCheckedWalk(pms: ScreenPms, screen: PmsScreen, check: NonNullable<EngineWalk["check"]>): void {
  if (!pms.coreJob) return;
  screen.endSteps();
  const settled = runSettleFlow({
    ...finishedWalk(pms, pms.coreJob, screen),
    ...check,
    runId: mintSettleRunId(),
    taskLabel: pms.coreJob.label,
    isRead: true,
    riskClass: "read",
  });
  screen.leavePane(settled, "afterwards");
}

function finishedWalk(pms: ScreenPms, job: CoreJobIdentity, { overlay }: PmsScreen): Omit<FinishedJob, "runId"> {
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
