// "Show me how": hands a failed job to the recorder of demonstrations.

import { type OverlayState, withFlag } from "../../../shared/chrome/overlayState.ts";
import type { CoreJobIdentity } from "../../../shared/runs/coreJobs.ts";
import type { CorrectionContext } from "../../../shared/runs/failure.ts";
import { log } from "../../base/log.ts";
import { isRunOnCallCard } from "../../overlay/side/strip.ts";
import { holdCorrectionOverlay } from "../../overlay/waits/corrections.ts";
import { resolveAdapterIdForPms, startDemo } from "../ports.ts";
import type { FinishedJob, Panes } from "./finishedJob.ts";

const NO_ADAPTER =
  "I don't have a way to work this software on this computer, so anything you showed me wouldn't be used.";
const TEACHING_OFF =
  "I couldn't start recording — teaching is switched off for this computer. Turn it on in Corvane and try again.";
const NO_RECORDER =
  "I couldn't start recording, so nothing was shown to me. Run the job again, and if it fails, press Show me how instead there.";

/** With a generation, Cancel on the overlay leaves the recorder alone while it starts. */
export async function heavyLeg(
  job: CoreJobIdentity,
  { taskId, pmsId, step, code, reported, overlay }: CorrectionContext & Pick<FinishedJob, "reported" | "overlay">,
  paint: Panes["paint"],
  generation?: number,
): Promise<void> {
  const refuse = (detail: string, headline = "I couldn't start recording"): void =>
    void paint({ kind: "error", headline, detail, canRetry: false });
  const adapterId = resolveAdapterIdForPms(pmsId);
  if (!adapterId) return refuse(withFlag(NO_ADAPTER, reported), "I can't record this here");
  // The recorder would end the run on a call's card, which isn't the one that this pane is about.
  if (isRunOnCallCard()) return refuse(notNow("I'm in the middle of another job"));
  paint(gettingReady());
  const release = generation === undefined ? undefined : holdCorrectionOverlay(generation);
  const started = await startDemo({
    adapterId,
    task: { kind: "catalog", taskId, displayName: job.label },
    ...(step && { repair: { step, ...(code && { code }) } }),
  }).finally(release);
  // During a call the recording shows on the call's card, and this pane would stay for ever. Else it took the overlay.
  if (started.ok) return void overlay.destroyIfOwner();
  log("correction", `recorder start refused: ${started.error}`);
  if (started.badMoment) refuse(notNow(started.error));
  else refuse(started.consentRequired ? TEACHING_OFF : NO_RECORDER);
}

/** Whoever only came at a bad moment needn't run the job again, which could write a second time. */
function notNow(why: string): string {
  return `I couldn't start recording — ${why}. Open Corvane to show me the job later.`;
}

function gettingReady(): OverlayState {
  return {
    kind: "running",
    steps: [],
    teach: {
      stage: "processing",
      title: "Getting ready to watch",
      startedAtMs: Date.now(),
      captions: { finals: [], interim: "" },
      inputs: [],
      steps: 0,
      note: "One moment — I'm setting up to record what you show me.",
    },
  };
}
