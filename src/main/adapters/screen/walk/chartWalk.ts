import type { Patient } from "../../../../shared/records/patients.ts";
import { chartsTempDir, discardFiles } from "../../../base/files/folders.ts";
import { log } from "../../../base/log.ts";
import { measureCapture } from "../../../engine/handOff/measureCapture.ts";
import { probePMSAvailability } from "../../../engine/handOff/presence.ts";
import { parseChartsJsonl } from "../../../engine/rows/chartPatients.ts";
import { emptyDayRoster, ROSTER_TTL_MS, type RosterCache, rosterAfterWalk } from "../../../engine/rows/rosterCache.ts";
import {
  chartWalkSuccessPane,
  describeScheduleRefusal,
  emptyDayPane,
  unfinishedWalkPane,
} from "../../../engine/rows/schedule/schedulePanes.ts";
import { isEmptyDayRead, parseSchedulesJson } from "../../../engine/rows/schedule/scheduleSidecar.ts";
import { createWarmupSequence, type WarmupSequence } from "../../../engine/warmup/warmupSteps.ts";
import { chartsJsonlPath, scheduleSidecarPath } from "../../../engine/workflows.ts";
import { bumpApplied } from "../../../preferences/ledgers/applied.ts";
import { type PmsScreen, withPmsScreen } from "../../../tasks/screen/pmsScreen.ts";
import { mintSettleRunId, runSettleFlow } from "../../../tasks/settle/settleFlow.ts";
import type { ScreenPms } from "../screenPms.ts";
import { type EngineWalk, runEngineWalk } from "./engineWalk.ts";
import { type FailedWalk, finishedWalk, untilRetry } from "./failedWalk.ts";

/** What the adapter remembers of today, and who hears of it. */
interface Roster {
  current(): RosterCache | null;
  remember(roster: RosterCache): void;
  announce(patientCount: number): void;
}

/**
 * Lets the engine go through today's schedule in the practice software's own window and read the chart of everyone on
 * it. A walk that failed rejects with what its last pane said: at once, or when the person who is asked gives it up.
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
  if (success) bumpApplied(walk.prefsInEffect);

  const pane = success
    ? chartWalkSuccessPane(patients.length, schedule, displayName)
    : unfinishedWalkPane(patients.length, walk.result.detail, describeScheduleRefusal(refusal, displayName));
  // A walk that broke off proves no correction, and a call's card has no buttons to approve one.
  const check = success && screen.overlay.supportsSettle ? walk.check : null;
  if (pane.incomplete || !check) await screen.showSuccess(pane);
  if (check) settleCheckedWalk(pms, screen, check);
  return patients;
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
