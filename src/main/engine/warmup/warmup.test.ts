/*
 * Tries the warm-up from two sides. The first tests run `warmUp` against a practice engine whose
 * behaviour `wish` sets beforehand, and look at the returned reason, the number of live children
 * and the shared background gate. The last two drive the first overlay steps on a fake clock, with
 * no engine at all. The gate and the answer connected to `busyElsewhere` are shared through their
 * modules, so what one test leaves there can reach the next.
 */
import { afterEach, expect, test, vi } from "vitest";
import { testEngine } from "../../../../dev/practice/engine/testEngine.ts";
import { wish } from "../../../../dev/practice/engine/wishes.ts";
import { PATIENCE_MS } from "../../../../test/patience.ts";
import type { OverlayStep } from "../../../shared/chrome/overlayState.ts";
import { BREAKER_MAX_CONSECUTIVE_FAILURES, backgroundCuaGate } from "../gates/backgroundGate.ts";
import { takeTheMachine } from "../gates/oneRun.ts";
import { busyElsewhere } from "../ports.ts";
import { runtimeChildCount } from "../process/children.ts";
import { cancelEngineWarmup, setEngineWarmupEnabled, warmUp } from "./engineWarmup.ts";
import { createWarmupSequence } from "./warmupSteps.ts";

vi.mock("electron", () => ({ app: { isPackaged: false, getAppPath: () => "/nowhere/tarnel" } }));

const home = testEngine();

afterEach(() => {
  vi.useRealTimers();
});

test("the engine is warmed only while nobody needs the computer", async () => {
  const giveBack = takeTheMachine();
  expect(await warmUp()).toBe("run");
  giveBack?.();
  // `busyReason` catches the error and answers "probe", so a question that fails holds the warm-up
  // back instead of letting it through.
  busyElsewhere.connect(() => {
    throw new Error("no idea");
  });
  expect(await warmUp()).toBe("probe");
  busyElsewhere.connect(() => null);
  vi.stubEnv("CORVANE_ENGINE_WARMUP", "0");
  // The wish is saved as true, but the environment's "0" wins, so `effective` is false. No child
  // is warming, hence nothing was stopped.
  expect(setEngineWarmupEnabled(true)).toEqual({ enabled: true, effective: false, stoppedRunning: false });
  expect(await warmUp()).toBe("off");
  vi.stubEnv("CORVANE_ENGINE_WARMUP", "");
  expect(await warmUp()).toBeNull();
  expect(runtimeChildCount()).toBe(0);
});

test("a warm-up makes way for a run, and that is no failure", async () => {
  wish(home, { trouble: "hangs" });
  const warming = warmUp();
  // Cancelling finds a warm-up only once its child is spawned; before that it would return false.
  await vi.waitFor(() => expect(runtimeChildCount()).toBe(1), PATIENCE_MS);
  expect(cancelEngineWarmup("run")).toBe(true);
  await warming;
  // A killed engine has neither exit code 0 nor a spawn error, so its slot is released as deferred
  // and the gate counts no failure.
  expect(backgroundCuaGate.state()).toMatchObject({ busy: false, consecutiveFailures: 0 });
  expect(cancelEngineWarmup("run")).toBe(false);
});

test("a warm-up that the engine refuses keeps nobody else from starting it", async () => {
  wish(home, { exitCode: 2 });
  // Null means that the warm-up took place, even though the engine ended with 2.
  for (let refusals = 0; refusals < BREAKER_MAX_CONSECUTIVE_FAILURES; refusals += 1) expect(await warmUp()).toBeNull();
  expect(backgroundCuaGate.tryAcquire()).toMatchObject({ ok: true });
});

test("the first steps come at their times, and the last one is read before the engine takes over", () => {
  vi.useFakeTimers({ now: 10_000 });
  const painted: OverlayStep[][] = [];
  const finished = vi.fn();
  const sequence = createWarmupSequence({ setSteps: (steps) => painted.push(steps) });
  sequence.finalizeAfterMinDisplay(1000, finished);
  // The fourth step begins 5000 ms in and has to stand for 1000 ms, so the end is due at 6000, one
  // millisecond later.
  vi.advanceTimersByTime(5999);
  expect(painted.map((steps) => steps.length)).toEqual([1, 2, 3, 4]);
  expect(finished).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(finished.mock.calls[0]?.[0]).toEqual([
    { id: "warmup-spinup", title: "Getting started", startedAtMs: 10_000, endedAtMs: 11_000 },
    { id: "warmup-safety", title: "Checking it is safe to start", startedAtMs: 11_000, endedAtMs: 13_000 },
    { id: "warmup-connecting", title: "Connecting to your practice software", startedAtMs: 13_000, endedAtMs: 15_000 },
    { id: "warmup-plan", title: "Planning the steps", startedAtMs: 15_000, endedAtMs: 16_000 },
  ]);
  expect(sequence.isActive()).toBe(false);
});

test("a run that fails early takes its first steps with it", () => {
  vi.useFakeTimers();
  const setSteps = vi.fn();
  const finished = vi.fn();
  const sequence = createWarmupSequence({ setSteps });
  // Only the first step is up, so the callback is merely kept for the last one, and `cleanup`
  // drops it.
  sequence.finalizeAfterMinDisplay(0, finished);
  sequence.cleanup();
  vi.advanceTimersByTime(60_000);
  sequence.pushCurrentSteps();
  expect(setSteps).toHaveBeenCalledTimes(1);
  expect(finished).not.toHaveBeenCalled();
});
