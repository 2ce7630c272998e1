// A person begins to show a job: the engine's recorder, the microphone and the teach panel start, in that order.
import type { DemoStartResult } from "../../../shared/channels/clinic/learning.ts";
import { numberIn, textOr } from "../../../shared/json.ts";
import { log, messageOf } from "../../base/log.ts";
import { getSettings } from "../../base/settings.ts";
import { pause, unlessAborted, withTimeout } from "../../base/time/timing.ts";
import { CUATimeoutError } from "../../engine/errors.ts";
import { noteDemoStarting } from "../../engine/run/liveTeachRun.ts";
import { screenIsLocked } from "../../platform/idleness/idle.ts";
import { teachDemoConsented } from "../../watchtower/consentGates.ts";
import { isRendererRecording } from "../../webApp/claims/recordingClaims.ts";
import { EXIT_NO_CONSENT, type Fields } from "../engineValues.ts";
import { type NarrationCapture, startNarrationCapture } from "../narration/capture.ts";
import {
  type ActiveDemo,
  asOperation,
  BadMoment,
  CONSENT_GONE,
  clampErrorText,
  demos,
  emitState,
  OPERATION_IN_FLIGHT,
  RECORDING_CANCELLED,
  SCREEN_LOCKED,
  SWITCHED_OFF,
  VISIT_RECORDED,
} from "./activeDemo.ts";
import { dropRecording, failActive } from "./endings.ts";
import { type DemoRecorder, launchRecorder, type RecorderOutcome } from "./engineCommands.ts";
import { DemoFeed } from "./feed/DemoFeed.ts";
import { finishRecording } from "./finish.ts";
import {
  cuaPmsSlug,
  type DemoRepair,
  type DemoTask,
  demoRepairStartArgs,
  demoTaskArgs,
  isCountedFromOne,
} from "./formats/engineArguments.ts";
import { overlayRecording, pushTeachListening } from "./panel.ts";
import { type DemoSessionDescriptor, readSessionManifest, validateDemoStartJson } from "./sessionFolder.ts";

const START_TIMEOUT_MS = 30_000;
const TAKEOVER_KILL_GRACE_MS = 1500;
const DISPLAY_NAME_MAX = 160;

/** Somebody must allow teaching first. */
class NoConsent extends Error {}
const TEACHING_OFF = new NoConsent(
  "consent_required: teaching is switched off on this machine (turn Teaching on under Settings → Diagnostics & learning to show it a workflow)",
);
const RECORDER_REFUSED = new NoConsent("consent_required: the recorder refused (consent missing or inactive)");

interface DemoRequest {
  adapterId: string;
  task: DemoTask;
  repair?: DemoRepair;
}

/** Answers, and never throws. */
export async function startDemo(request: DemoRequest): Promise<DemoStartResult> {
  if (demos.opPending) return refused(OPERATION_IN_FLIGHT);
  if (demos.active) return refused("a demo is already in progress — finish or discard it first");
  if (!teachDemoConsented(getSettings())) return failedToStart(TEACHING_OFF);
  if (isRendererRecording()) return failedToStart(VISIT_RECORDED);
  if (screenIsLocked()) return failedToStart(SCREEN_LOCKED);
  if (request.task.kind === "catalog" && !request.task.taskId) return refused("a catalog demo requires a task id");
  return asOperation(async ({ signal }) => {
    if (noteDemoStarting()) await pause(TAKEOVER_KILL_GRACE_MS);
    return signal.aborted ? failedToStart(signal.reason) : record(request, signal);
  });
}

async function record(request: DemoRequest, brokenOff: AbortSignal): Promise<DemoStartResult> {
  const pmsSlug = cuaPmsSlug(request.adapterId);
  const task = named(request.task);
  const repair = request.repair && isCountedFromOne(request.repair.step) ? request.repair : null;
  // What is seen and heard before there is a demo is dropped.
  let demo: ActiveDemo | undefined;
  let capture: NarrationCapture | null = null;
  const what = [...demoTaskArgs(task), ...demoRepairStartArgs(repair)];
  const recorder = launchRecorder(pmsSlug, what, (line) => demo && takeLine(demo, line));
  try {
    const session = await unlessAborted(sessionOf(recorder), brokenOff);
    const startedAtMs = Date.now();
    const feed = new DemoFeed(session.demoId, () => demo && pushTeachListening(demo));
    capture = await startNarrationCapture({
      onCaption: (caption) => feed.pushCaptionFeed(caption),
      onCaptionsUnavailable: () => feed.noteCaptionsUnavailable(),
      onLost: () => demo && noteUnheard(demo),
    });
    brokenOff.throwIfAborted();
    demo = {
      ...session,
      pmsSlug,
      task,
      repair,
      state: "recording",
      startedAtMs,
      sessionStartEpochMs: readSessionManifest(session.sessionDir).startedAtMs ?? startedAtMs,
      stopRequested: false,
      recorder,
      capture,
      unheard: capture ? null : "all",
      eventCount: 0,
      feed,
      overlay: null,
    };
    follow(demo);
    return { ok: true, demoId: demo.demoId };
  } catch (error) {
    recorder.kill();
    capture?.dispose();
    if (demo) dropRecording(demo);
    demo?.overlay?.destroyIfOwner();
    demos.active = null;
    return failedToStart(error);
  }
}

function named(task: DemoTask): DemoTask {
  const name = task.displayName || (task.kind === "catalog" ? task.taskId : "workflow");
  return { ...task, displayName: name.slice(0, DISPLAY_NAME_MAX) };
}

async function sessionOf({ descriptor, settled }: DemoRecorder): Promise<DemoSessionDescriptor> {
  const endedFirst = settled.then((outcome) => Promise.reject(whyItDidNotStart(outcome)));
  const late = `demo recorder did not come up within ${START_TIMEOUT_MS / 1000}s`;
  const session = validateDemoStartJson(
    await withTimeout(Promise.race([descriptor, endedFirst]), START_TIMEOUT_MS, late),
  );
  if (!session) throw new Error("demo start printed an invalid session descriptor");
  return session;
}

function follow(demo: ActiveDemo): void {
  demos.active = demo;
  void demo.recorder.settled.then((outcome) => demo.stopRequested || failActive(demo, whyItEnded(outcome)));
  overlayRecording(demo, () => void finishRecording());
  emitState(demo);
}

function takeLine(demo: ActiveDemo, line: Fields): void {
  if (demo.stopRequested) return;
  demo.feed.pushInputFeed(line);
  const events = numberIn(line.events) ?? 0;
  if (line.event !== "demo_heartbeat" || events === demo.eventCount) return;
  demo.eventCount = events;
  emitState(demo);
}

function noteUnheard(demo: ActiveDemo): void {
  if (demo.stopRequested) return;
  log("demoManager", "the narration has broken off");
  demo.unheard = "the rest";
  pushTeachListening(demo);
}

function whyItDidNotStart({ exitCode, err, lastJson }: RecorderOutcome): Error {
  const said = textOr(lastJson?.error, "");
  if (exitCode === EXIT_NO_CONSENT && (!said || /consent/i.test(said))) return RECORDER_REFUSED;
  return new Error(`demo recorder failed to start (${said || (err ? messageOf(err) : `exit ${exitCode}`)})`);
}

function whyItEnded({ exitCode, err, cancelled }: RecorderOutcome): string {
  if (err instanceof CUATimeoutError) return "recording stopped: demo hit the 30-minute limit";
  if (exitCode === EXIT_NO_CONSENT) return CONSENT_GONE;
  if (cancelled) return RECORDING_CANCELLED;
  return `demo recorder exited unexpectedly (${err ? clampErrorText(messageOf(err), 200) : `code ${exitCode}`})`;
}

function failedToStart(error: unknown): DemoStartResult {
  const reason = error === SWITCHED_OFF ? TEACHING_OFF : error;
  return {
    ...refused(messageOf(reason)),
    ...(reason instanceof NoConsent && { consentRequired: true }),
    ...(reason instanceof BadMoment && { badMoment: true }),
  };
}

function refused(error: string) {
  return { ok: false, error: clampErrorText(error) } as const;
}
