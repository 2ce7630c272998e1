// The overlay during a demo. Another run may take it, and a call may keep it; while the demo records, it comes back.
import type { DemoCompileSummary } from "../../../shared/channels/clinic/learning.ts";
import type { OverlayState, TeachView } from "../../../shared/chrome/overlayState.ts";
import { coreJobDef } from "../../../shared/runs/coreJobs.ts";
import { log, messageOf } from "../../base/log.ts";
import { keepOverlay, openAutomationOverlay, parkFailurePane } from "../../overlay/openAutomationOverlay.ts";
import type { OverlayHandle } from "../../overlay/ownerHandle.ts";
import { onLiveCallOver } from "../../overlay/side/liveCall.ts";
import { presses } from "../../overlay/waits/presses.ts";
import type { ActiveDemo } from "./activeDemo.ts";
import { buildTeachFeedView } from "./feed/view.ts";

/** A card: no run is at work. */
const TEACH_CARD = { cursorRing: false };
const OVERLAY_FINISH_LABEL = "Finish teaching";
const OVERLAY_SUCCESS_CLOSE_MS = 2500;
/** Long enough to read a run's failure, which gives way to the demo's next input or words after that. */
const FAILURE_STAYS_MS = 30_000;
/** Long enough to read what was lost. */
const UNHEARD_CLOSE_MS = 20_000;
const VALIDATED_TRUST = ["live-verified", "trusted"];
const TEACH_NOTE_NEXT = "Next: run it once supervised to validate";
const NO_CAPTIONS: TeachView["captions"] = { finals: [], interim: "" };
const UNHEARD_REST =
  "The microphone was gone before you had finished, so I couldn't hear the rest of your spoken notes.";
const UNHEARD = "I couldn't hear your spoken notes, so I learned from what you did on screen.";
const UNHEARD_CORE_JOB =
  "I couldn't hear your spoken notes, so I only have what you did on screen — that shows me what to do, but not what to avoid. If you were telling me to stop doing something, tell me in words instead and I'll read it before every run.";

/** Shows the demo until it is no longer followed. */
export function overlayRecording(demo: ActiveDemo, onFinish: () => void): void {
  const show = () => pushTeachListening(demo);
  const finish = () => demo.overlay?.isOwner() && onFinish();
  const stopHearing = onLiveCallOver(show);
  presses.on("closed", show).on("finish", finish);
  demo.leaveOverlay = () => {
    stopHearing();
    presses.off("closed", show).off("finish", finish);
  };
  showPanel(demo, () => openAutomationOverlay(undefined, TEACH_CARD));
}

export function pushTeachListening(demo: ActiveDemo): void {
  showPanel(demo, () => keepOverlay(demo.overlay, TEACH_CARD, FAILURE_STAYS_MS));
}

/** Without an overlay the demo records all the same, and is finished from the page. */
function showPanel(demo: ActiveDemo, overlay: () => OverlayHandle | null): void {
  try {
    demo.overlay = overlay();
  } catch (error) {
    log("demoManager", `overlay open failed: ${messageOf(error)}`);
  }
  const finish = { label: OVERLAY_FINISH_LABEL };
  paint(demo, { kind: "running", steps: [], finish, teach: teachPanel(demo, "listening") });
}

export function overlayProcessing(demo: ActiveDemo): void {
  paint(demo, { kind: "running", steps: [], teach: teachPanel(demo, "processing", "Processing your demonstration") });
}

export function overlayLearned(demo: ActiveDemo, saved: DemoCompileSummary): void {
  const validated = VALIDATED_TRUST.includes(saved.trust ?? "");
  const teach = validated ? teachPanel(demo, "validated") : teachPanel(demo, "learned", TEACH_NOTE_NEXT);
  const [headline, detail] = whatWasLearned(demo, saved);
  const told = demo.unheard ? `${detail.replace(/\.?$/, ".")} ${whatWasUnheard(demo)}` : detail;
  paint(demo, { kind: "success", headline, detail: told, teach });
  setTimeout(() => demo.overlay?.destroyIfOwner(), demo.unheard ? UNHEARD_CLOSE_MS : OVERLAY_SUCCESS_CLOSE_MS).unref();
}

export function overlayFailed(demo: ActiveDemo, detail: string): void {
  paint(demo, { kind: "error", headline: "Teaching didn't finish", detail, canRetry: false });
  if (demo.overlay?.isOwner()) parkFailurePane(demo.overlay);
}

export function coreJobOf({ task }: ActiveDemo) {
  return task.kind === "catalog" ? coreJobDef(task.taskId) : null;
}

function whatWasUnheard(demo: ActiveDemo): string {
  if (demo.unheard === "the rest") return UNHEARD_REST;
  return coreJobOf(demo) ? UNHEARD_CORE_JOB : UNHEARD;
}

function whatWasLearned(demo: ActiveDemo, { repaired }: DemoCompileSummary): [headline: string, detail: string] {
  const name = demo.task.displayName;
  const job = coreJobOf(demo)?.label;
  if (repaired)
    return ["Step fixed", `Step ${demo.repair?.step ?? "?"} of ${name} was updated — run it again to confirm`];
  if (!job) return ["Workflow learned", `${name} is saved`];
  return [
    `Saved as your version of ${job}`,
    `I'll use what you showed me the next time ${job} runs while you watch. Show me again if it isn't right.`,
  ];
}

function teachPanel(demo: ActiveDemo, stage: TeachView["stage"], note?: string): TeachView {
  const { captions, inputs, inputCount } = buildTeachFeedView(demo.feed.snapshot());
  return {
    stage,
    title: titleOf(demo),
    startedAtMs: demo.startedAtMs,
    captions: demo.unheard ? NO_CAPTIONS : captions,
    inputs,
    steps: Math.max(demo.eventCount, inputCount),
    ...(demo.feed.captionsUnavailable && { captionsUnavailable: true }),
    ...(demo.unheard && { unheard: true }),
    ...(note && { note }),
  };
}

function titleOf({ task }: ActiveDemo): string {
  return `Teaching: ${task.displayName}`;
}

function paint({ overlay }: ActiveDemo, state: OverlayState): void {
  if (overlay?.isOwner()) overlay.setState(state);
}
