import type { RunningState } from "../../../../shared/chrome/overlayState.ts";
import type { LaneChip } from "../../../../shared/runs/lane.ts";
import { capitalised } from "../../../../shared/text.ts";
import { disable, offer, setLine, setText } from "../../../shared/dom.ts";
import { byId } from "../../../shared/page.ts";
import { tarnel, tell } from "../../../shared/tarnel.ts";
import { keepCurrent } from "../../moving.ts";
import { pauseSecondsLeft } from "../../words.ts";
import { paintSteps, stopSteps } from "../timeline.ts";
import { card, showPane } from "./panes.ts";
import { paintTeachPanel } from "./teachPanel.ts";

const title = byId("running-title");
const laneChip = byId("lane-chip");
const escBanner = byId("esc-banner");
const runActions = byId("run-actions");
const cancel = byId<HTMLButtonElement>("cancel");
const teachLive = byId<HTMLButtonElement>("teach-live");
const finishActions = byId("finish-actions");
const finish = byId<HTMLButtonElement>("finish");
const finishCancel = byId<HTMLButtonElement>("finish-cancel");

const workingTitle = title.textContent;
let run: RunningState | null = null;

export function paintRun(state: RunningState): void {
  run = state;
  card.classList.remove("flash");
  escBanner.hidden = !state.escToStop;
  paintLane(state.lane);
  paintTeachPanel(state.teach);

  const finishLabel = tarnel.finishAutomation && state.finish?.label.trim();
  finishActions.hidden = !finishLabel;
  runActions.hidden = Boolean(finishLabel);
  offer(finish, true, finishLabel);
  offer(finishCancel, true, "Cancel");
  offer(cancel, true, "Cancel");
  offer(teachLive, Boolean(state.teachLive && tarnel.requestTeachWorkflow));

  showPane("running");
  paintSteps(state.steps ?? []);
  keepCurrent(paintTitle);
}

export function leaveRun(): void {
  if (run) setText(title, titleOf(run));
  run = null;
  stopSteps();
  card.classList.remove("paused");
  escBanner.hidden = true;
  runActions.hidden = true;
  finishActions.hidden = true;
}

/** What came of the run, which may be named in small letters, takes the place of its title; the timeline stays. */
export function paintResult(headline: string | undefined): void {
  setText(title, capitalised(headline || "Successfully completed automation"));
  showPane("running");
}

export function paintLane(lane: LaneChip | undefined): void {
  setLine(laneChip, lane?.label);
}

function paintTitle(): boolean {
  if (!run) return false;
  const { pausedAtMs, resumeAfterMs } = run;
  const paused = pausedAtMs !== undefined;
  card.classList.toggle("paused", paused);
  if (paused) {
    const left = pauseSecondsLeft({ pausedAtMs, resumeAfterMs }, Date.now());
    setText(title, `Automation paused. Continuing in ${left} sec`);
  } else setText(title, titleOf(run));
  return paused;
}

function titleOf({ teach, taskName }: RunningState): string {
  return teach?.title?.trim() || taskName?.trim() || workingTitle;
}

cancel.addEventListener("click", () => {
  disable([cancel]);
  setText(cancel, "Cancelling");
  tell(tarnel.cancelAutomation?.());
});

finishCancel.addEventListener("click", () => {
  disable([finishCancel, finish]);
  setText(finishCancel, "Cancelling");
  tell(tarnel.cancelAutomation?.());
});

finish.addEventListener("click", () => {
  disable([finishCancel, finish]);
  setText(finish, "Finishing");
  tell(tarnel.finishAutomation?.());
});

teachLive.addEventListener("click", async () => {
  disable([teachLive]);
  const reply = await tarnel.requestTeachWorkflow?.().catch(() => null);
  if (!reply?.ok) teachLive.disabled = false;
});
