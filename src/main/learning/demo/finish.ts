// The person has shown the job: the recording ends, the narration is transcribed, and the engine makes a skill of both.
import type { DemoCompileSummary, DemoStopResult } from "../../../shared/channels/clinic/learning.ts";
import { numberIn, textOr } from "../../../shared/json.ts";
import { log, messageOf } from "../../base/log.ts";
import { doneWithin, unlessAborted } from "../../base/time/timing.ts";
import { correctionLadderOwnsOverlay } from "../../overlay/waits/corrections.ts";
import { presses } from "../../overlay/waits/presses.ts";
import { noteDemoSaved } from "../../preferences/ledgers/adjustments.ts";
import type { Fields } from "../engineValues.ts";
import { requestPromptMine } from "../shadow/miningSchedule.ts";
import {
  type ActiveDemo,
  asOperation,
  demos,
  emitState,
  OPERATION_IN_FLIGHT,
  RECORDING_CANCELLED,
  SHUT_DOWN,
  stopFollowing,
} from "./activeDemo.ts";
import { failActive } from "./endings.ts";
import { CHILD_SETTLE_MS, runDemoCli } from "./engineCommands.ts";
import { coerceCompileSummary } from "./formats/compileSummary.ts";
import { demoRepairCompileArgs } from "./formats/engineArguments.ts";
import type { DemoTranscript } from "./formats/transcript.ts";
import { coreJobOf, overlayLearned, overlayProcessing } from "./panel.ts";
import { readSessionManifest, removeSessionDir } from "./sessionFolder.ts";
import { transcriptOf } from "./transcription.ts";

const ONESHOT_TIMEOUT_MS = 60_000;
const COMPILE_TIMEOUT_MS = 5 * 60_000;
const SHOW_ME_AGAIN = "I couldn't finish learning from that — please show me again.";

/** Answers, and never throws. */
export async function finishRecording(): Promise<DemoStopResult> {
  const demo = demos.active;
  const demoId = demo?.demoId ?? "";
  if (demos.opPending) return { ok: false, demoId, error: OPERATION_IN_FLIGHT };
  if (demo?.state !== "recording") return { ok: false, demoId, error: "no demo is recording" };

  return asOperation(async (finishing) => {
    const cancel = () => correctionLadderOwnsOverlay() || finishing.abort(new Error(RECORDING_CANCELLED));
    // Before a correction's question, which lets go of the overlay when it hears the same press.
    presses.prependListener("cancel", cancel);
    try {
      return await learnFrom(demo, finishing.signal);
    } catch (error) {
      if (finishing.signal.reason === SHUT_DOWN) return { ok: false, demoId, error: RECORDING_CANCELLED };
      return failActive(demo, messageOf(error));
    } finally {
      presses.off("cancel", cancel);
    }
  });
}

/** Throws what the person is to be told. */
async function learnFrom(demo: ActiveDemo, cancelled: AbortSignal): Promise<DemoStopResult> {
  stopFollowing(demo);
  // At once: what is said from here on is meant for somebody else.
  const audio = demo.capture?.finish() ?? Promise.resolve(null);
  demo.state = "processing";
  overlayProcessing(demo);
  emitState(demo);

  await unlessAborted(stopRecorder(demo, cancelled), cancelled);
  const { transcript, unheard } = await transcriptOf(demo, await unlessAborted(audio, cancelled), cancelled);
  if (unheard) demo.unheard = "all";
  const saved = await compile(demo, transcript, cancelled);
  saved.deleted_session ||= removeSessionDir(demo);
  noteInLedger(demo);

  const { demoId } = demo;
  const verdict = repairVerdictOf(saved);
  const preview = {
    demoId,
    taskName: demo.task.displayName,
    stepCount: saved.steps,
    intents: saved.intents,
    ...verdict,
  };
  demos.active = null;
  demos.lastCompleted = { demoId, saved };
  emitState(demo, { state: "done", result: preview, saved });
  overlayLearned(demo, saved);
  requestPromptMine("demo-finish");
  return { ok: true, demoId, preview, saved, ...verdict };
}

async function stopRecorder(demo: ActiveDemo, cancelled: AbortSignal): Promise<void> {
  const { demoId, pmsSlug: pmsId, recorder } = demo;
  const options = { task: "demo-stop", pmsId, timeoutMs: ONESHOT_TIMEOUT_MS, stop: cancelled };
  const answer = await runDemoCli(["demo", "stop", "--demo-id", demoId], options).catch(asRefusal);
  if (answer.ok !== true) {
    throw new Error(`could not finalize the recording: ${textOr(answer.error, "") || "demo stop returned ok:false"}`);
  }
  if (!(await doneWithin(recorder.settled, CHILD_SETTLE_MS))) {
    recorder.kill();
    await doneWithin(recorder.settled, CHILD_SETTLE_MS);
  }
  const counted = numberIn(answer.event_count ?? answer.events);
  demo.eventCount = counted || readSessionManifest(demo.sessionDir).eventCount || 0;
}

async function compile(demo: ActiveDemo, transcript: DemoTranscript, cancelled: AbortSignal) {
  cancelled.throwIfAborted();
  const args = [
    "demo",
    "compile",
    "--demo-id",
    demo.demoId,
    "--transcript",
    "-",
    ...demoRepairCompileArgs(demo.repair),
  ];
  const answer = await runDemoCli(args, {
    task: "demo-compile",
    pmsId: demo.pmsSlug,
    timeoutMs: COMPILE_TIMEOUT_MS,
    stop: cancelled,
    onChildSpawned({ stdin }) {
      stdin?.once("error", (error) => log("demoManager", `transcript stdin write failed: ${messageOf(error)}`));
      stdin?.end(JSON.stringify(transcript));
    },
  }).catch(asRefusal);
  if (answer.ok !== true) {
    cancelled.throwIfAborted();
    log("teach-demo", `compile refused: ${textOr(answer.error, "") || "demo compile returned ok:false"}`);
    throw new Error(textOr(answer.clinic_detail, "").trim() || SHOW_ME_AGAIN);
  }
  const summary = coerceCompileSummary(answer);
  if (!summary) throw new Error("demo compile returned an invalid result");
  return summary;
}

function asRefusal(error: unknown): Fields {
  return { ok: false, error: messageOf(error) };
}

/** A core job that was shown is the clinic's own version of it, and is listed with its corrections. */
function noteInLedger(demo: ActiveDemo): void {
  const job = coreJobOf(demo);
  try {
    if (job) noteDemoSaved(`sk:${demo.pmsSlug}::${job.plannerTaskId}`, null);
  } catch (error) {
    log("teach-demo", `ledger note failed: ${messageOf(error)}`);
  }
}

function repairVerdictOf({ repaired, base_version: baseVersion, version }: DemoCompileSummary) {
  return repaired === undefined ? {} : { repaired, ...(baseVersion && { baseVersion }), ...(version && { version }) };
}
