import type { OverlayStep } from "../../../shared/chrome/overlayState.ts";
import { clamp } from "../../../shared/clamp.ts";

/** What a person reads until the engine has something to say, each with the moment when it begins. */
const FIRST_STEP = { id: "warmup-spinup", title: "Getting started", atMs: 0 };
const LATER_STEPS = [
  { id: "warmup-safety", title: "Checking it is safe to start", atMs: 1000 },
  { id: "warmup-connecting", title: "Connecting to your practice software", atMs: 3000 },
  { id: "warmup-plan", title: "Planning the steps", atMs: 5000 },
];

export interface WarmupSequence {
  pushCurrentSteps(): void;
  /** Calls back with the closed steps once the last one has been shown for so long. */
  finalizeAfterMinDisplay(ms: number, callback: (steps: OverlayStep[]) => void): void;
  cleanup(): void;
  isActive(): boolean;
}

export function createWarmupSequence({ setSteps }: { setSteps: (steps: OverlayStep[]) => void }): WarmupSequence {
  const createdAt = Date.now();
  let steps: OverlayStep[] = [];
  let active = true;
  let onLastStep: (() => void) | null = null;

  const isLast = () => steps.length === 1 + LATER_STEPS.length;
  const closeOpenStep = (endedAtMs: number) => steps.map((step) => ({ endedAtMs, ...step }));
  const begin = ({ id, title, atMs }: typeof FIRST_STEP) => {
    const startedAtMs = createdAt + atMs;
    steps = [...closeOpenStep(startedAtMs), { id, title, startedAtMs }];
    setSteps(steps);
    if (isLast()) onLastStep?.();
  };
  const timers = LATER_STEPS.map((step) => setTimeout(begin, step.atMs, step));
  const stop = () => {
    active = false;
    onLastStep = null;
    for (const timer of timers) clearTimeout(timer);
  };

  begin(FIRST_STEP);
  return {
    pushCurrentSteps() {
      if (active) setSteps(steps);
    },
    finalizeAfterMinDisplay(ms, callback) {
      const finishInTime = () => {
        const shownMs = Date.now() - (steps.at(-1)?.startedAtMs ?? 0);
        setTimeout(
          () => {
            if (active) steps = closeOpenStep(Date.now());
            stop();
            callback(steps);
          },
          // A clock that was set back must not keep the person waiting.
          clamp(ms - shownMs, 0, ms),
        );
      };
      if (isLast()) finishInTime();
      else if (active) onLastStep = finishInTime;
    },
    cleanup: stop,
    isActive: () => active,
  };
}
