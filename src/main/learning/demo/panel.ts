// The overlay during a demo. Once another run has taken it, the demo goes on unseen and paints no more.
import type { DemoCompileSummary } from "../../../shared/channels/clinic/learning.ts";
import type { OverlayState, TeachView } from "../../../shared/chrome/overlayState.ts";
import { coreJobDef } from "../../../shared/runs/coreJobs.ts";
import { log, messageOf } from "../../base/log.ts";
import { currentOverlayGeneration, registerOverlayWait } from "../../overlay/current.ts";
import { openAutomationOverlay, parkFailurePane } from "../../overlay/openAutomationOverlay.ts";
import { presses } from "../../overlay/waits/presses.ts";
import type { ActiveDemo } from "./activeDemo.ts";
import { buildTeachFeedView } from "./feed/view.ts";

const OVERLAY_FINISH_LABEL = "Finish teaching";
const OVERLAY_SUCCESS_CLOSE_MS = 2500;
const VALIDATED_TRUST = ["live-verified", "trusted"];
const TEACH_NOTE_NEXT = "Next: run it once supervised to validate";
const UNHEARD = " I couldn't hear your spoken notes, so I learned from what you did on screen.";
const UNHEARD_CORE_JOB =
  " I couldn't hear your spoken notes, so I only have what you did on screen — that shows me what to do, but not what to avoid. If you were telling me to stop doing something, tell me in words instead and I'll read it before every run.";

/** Without an overlay the demo records all the same, and is finished from the page. */
export function overlayRecording(demo: ActiveDemo, onFinish: () => void): void {
  try {
    const step = { id: "demo-record", title: `${titleOf(demo)} — recording`, startedAtMs: demo.startedAtMs };
    demo.overlay = openAutomationOverlay(step, { cursorRing: false });
    pushTeachListening(demo);
    armOverlayFinish(demo, onFinish);
  } catch (error) {
    log("demoManager", `overlay open failed: ${messageOf(error)}`);
  }
}

export function pushTeachListening(demo: ActiveDemo): void {
  const finish = { label: OVERLAY_FINISH_LABEL };
  paint(demo, { kind: "running", steps: [], finish, teach: teachPanel(demo, "listening") });
}

export function overlayProcessing(demo: ActiveDemo): void {
  paint(demo, { kind: "running", steps: [], teach: teachPanel(demo, "processing", "Processing your demonstration") });
}

export function overlayLearned(demo: ActiveDemo, saved: DemoCompileSummary, narrationLost: boolean): void {
  const validated = VALIDATED_TRUST.includes(saved.trust ?? "");
  const teach = validated ? teachPanel(demo, "validated") : teachPanel(demo, "learned", TEACH_NOTE_NEXT);
  const [headline, detail] = whatWasLearned(demo, saved);
  const unheard = coreJobOf(demo) ? UNHEARD_CORE_JOB : UNHEARD;
  paint(demo, { kind: "success", headline, detail: narrationLost ? detail + unheard : detail, teach });
  setTimeout(() => demo.overlay?.destroyIfOwner(), OVERLAY_SUCCESS_CLOSE_MS).unref();
}

export function overlayFailed(demo: ActiveDemo, detail: string): void {
  paint(demo, { kind: "error", headline: "Teaching didn't finish", detail, canRetry: false });
  if (demo.overlay?.isOwner()) parkFailurePane(demo.overlay);
}

export function coreJobOf({ task }: ActiveDemo) {
  return task.kind === "catalog" ? coreJobDef(task.taskId) : null;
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

function armOverlayFinish(demo: ActiveDemo, onFinish: () => void): void {
  const unregister = registerOverlayWait(currentOverlayGeneration(), dispose);
  presses.on("finish", onFinish);
  demo.finishWaitDispose = dispose;

  function dispose(): void {
    presses.off("finish", onFinish);
    unregister();
  }
}

function teachPanel(demo: ActiveDemo, stage: TeachView["stage"], note?: string): TeachView {
  const { captions, inputs, inputCount } = buildTeachFeedView(demo.feed.snapshot());
  return {
    stage,
    title: titleOf(demo),
    startedAtMs: demo.startedAtMs,
    captions,
    inputs,
    steps: Math.max(demo.eventCount, inputCount),
    ...(demo.feed.captionsUnavailable && { captionsUnavailable: true }),
    ...(note && { note }),
  };
}

function titleOf({ task }: ActiveDemo): string {
  return `Teaching: ${task.displayName}`;
}

function paint({ overlay }: ActiveDemo, state: OverlayState): void {
  if (overlay?.isOwner()) overlay.setState(state);
}
