// The program's timers that a test would else race, by the files under src/main/ that set them.
import { PATIENCE_MS } from "../patience.ts";

/** What goes away, or begins, by itself. A test holds it until it has seen what it came for. */
export const TIMERS = {
  "last pane": [
    "tasks/screen/pmsScreen.ts",
    "tasks/settle/settleFlow.ts",
    "tasks/corrections/picker.ts",
    "learning/demo/panel.ts",
  ],
  "settle card": ["overlay/waits/settle.ts"],
  "question card": ["overlay/cards/questionCard.ts"],
  "correction's question": ["overlay/waits/corrections.ts"],
  "recording's card": ["overlay/cards/scribe.ts"],
  "ended call": ["overlay/side/liveCall.ts"],
  "unanswered pane": ["overlay/waits/answers.ts"],
  "first steps": ["engine/warmup/warmupSteps.ts"],
  "warm-up": ["engine/warmup/engineWarmup.ts"],
  "mining pass": ["learning/shadow/miningSchedule.ts"],
  "fleet's pulls": ["fleet/pulls/Feed.ts"],
  "runtime check": ["updates/runtime/runtimeSelfCheck.ts"],
  "repair notice": ["updates/repair/Reinstall.ts"],
  "update notice": ["updates/program/attempt.ts"],
  "next try to update": ["updates/program/appUpdates.ts"],
};

/** The few seconds that the program gives a page or a child to answer. A busy machine gets more, in every test. */
export const LIMITS = {
  "page's answer": ["updates/reload/pageAnswer.ts"],
  token: ["webApp/appJwt.ts"],
  "microphone's page": [
    "listener/capture/captureWindow.ts",
    "learning/narration/NarrationWindow.ts",
    "learning/narration/capture.ts",
  ],
  glass: ["overlay/glass/backdrops.ts", "overlay/glass/camera/liveBackdrop.ts", "overlay/glass/camera/PictureGate.ts"],
  "child's end": [
    "engine/process/ending.ts",
    "learning/shadow/recorder.ts",
    "learning/demo/finish.ts",
    "learning/demo/endings.ts",
  ],
  "failure's report": ["engine/run/ending/failureReportLatch.ts"],
  "software's version": ["tasks/receipts/pmsVersion.ts"],
};

export type Timer = keyof typeof TIMERS;
export type Limit = keyof typeof LIMITS;

const FILES = { ...TIMERS, ...LIMITS };
const FOR_EVER_MS = 24 * 3_600_000;

export const held = (timers: Timer[]) => lasting(timers, FOR_EVER_MS);

export const onTime = (timers: (Timer | Limit)[]) => lasting(timers, 0);

/** Shorter than a test's patience: a limit that has to run out still does. */
export const patientLimits = () => lasting(Object.keys(LIMITS) as Limit[], PATIENCE_MS / 2);

function lasting(timers: (Timer | Limit)[], ms: number): Record<string, number> {
  return Object.fromEntries(timers.flatMap((timer) => FILES[timer]).map((file) => [`src/main/${file}`, ms]));
}
