/*
 * Exercises the overlay's waits against a fake clock and a practice desktop: which press, new
 * owner or time limit ends each of them, and after how many seconds. Presses are sent straight
 * through the shared emitter, and ownership changes by moving to the next generation. After each
 * case the teardown also checks that no wait has left a timer or listener behind.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { PracticeDesktop } from "../../../../dev/practice/desktop/PracticeDesktop.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { nextOverlayGeneration, overlay } from "../current.ts";
import { awaitOverlayAnswer, awaitOverlayUserResponse } from "./answers.ts";
import { ask, correctionLadderOwnsOverlay } from "./corrections.ts";
import { presses } from "./presses.ts";
import { awaitSettleVerdict, extendSettleHold, type SettleWaitOptions } from "./settle.ts";

vi.mock("electron", () => ({ BrowserWindow: {}, powerMonitor: {} }));

const desktop = new PracticeDesktop();
const MINUTE = 60_000;
let generation: number;

beforeEach(() => {
  vi.useFakeTimers();
  useDesktop(desktop);
  desktop.personIdleFor(0);
  generation = nextOverlayGeneration();
  // These flags are shared by all cases and would otherwise lengthen the waits of the next one.
  Object.assign(overlay, { answerTyping: false, pointerOverControls: false });
});

afterEach(() => {
  // Ends waits that are still registered for the generation, so the checks below see whether each
  // one cleaned up after itself.
  nextOverlayGeneration();
  expect(vi.getTimerCount()).toBe(0);
  for (const press of presses.eventNames()) expect(presses.listenerCount(press)).toBe(0);
  vi.useRealTimers();
});

/** How a wait ended, and after how many seconds; null while it goes on. */
function watch<T>(promise: Promise<T>) {
  // Filled in when the promise settles. A test can thus look at a wait that is still open without
  // awaiting it, which would hang under a stopped clock.
  const seen: { end: T | null; afterS: number | null } = { end: null, afterS: null };
  const startedAt = Date.now();
  void promise.then((end) => Object.assign(seen, { end, afterS: Math.round((Date.now() - startedAt) / 1000) }));
  return seen;
}

describe("Retry or Dismiss", () => {
  it("ends every wait with the press, and a wait of an earlier owner as dismissed", async () => {
    const first = awaitOverlayUserResponse(undefined, generation);
    // Has no generation, yet hears the press below, because that press is not marked as made on
    // the overlay.
    const timed = awaitOverlayUserResponse(5000);
    presses.emit("retry");
    expect(await Promise.all([first.promise, timed.promise])).toEqual(["retry", "retry"]);
    const superseded = awaitOverlayUserResponse(undefined, generation);
    nextOverlayGeneration();
    expect(await superseded.promise).toBe("dismiss");
  });
});

describe("an answer", () => {
  it("counts only for the owner that asked", async () => {
    const superseded = vi.fn();
    const answer = awaitOverlayAnswer(generation, MINUTE, { onSuperseded: superseded });
    // Without `onSuperseded` a new owner does not end this wait. It ignores the answer meant for
    // the other generation and runs to its full minute.
    const patient = watch(awaitOverlayAnswer(generation, MINUTE));
    nextOverlayGeneration();
    presses.emit("answer", "Tuesday");
    expect(await answer).toBeNull();
    expect(superseded).toHaveBeenCalledOnce();
    await vi.advanceTimersByTimeAsync(MINUTE);
    expect(patient).toEqual({ end: null, afterS: 60 });
  });

  it.each([
    ["a quarter of an hour", undefined, 15 * 60],
    ["the caller's own limit", 20_000, 20],
  ])("waits for a person who is typing it, up to %s", async (_, holdMs, afterS) => {
    overlay.answerTyping = true;
    // The first check comes after 1 s and the next ones every 5 s: 1, 6, 11, 16, then only the 4 s
    // that are left, which ends the wait at 20 s exactly. An undefined limit leaves the quarter of
    // an hour in force.
    const answer = watch(awaitOverlayAnswer(generation, 1000, { holdUntilMs: holdMs && Date.now() + holdMs }));
    await vi.advanceTimersByTimeAsync(20 * MINUTE);
    expect(answer).toEqual({ end: null, afterS });
  });
});

describe("a settle card", () => {
  const settle = (options: SettleWaitOptions) => watch(awaitSettleVerdict(options).promise);
  const expired = (afterS: number) => ({ end: { kind: "expired" }, afterS });

  // The last column is the second at which the card expires. In the last row 250 s of idleness
  // grow past 300 s between polls: 265, 280, 295, then 310 at the fourth poll, after 60 s.
  it.each<[string, SettleWaitOptions, { pointer?: boolean; idleS?: number }, number]>([
    ["nobody looks at it", {}, {}, 12],
    ["the pointer rests on it", {}, { pointer: true }, 120],
    ["it has no time at all", { maxHoldMs: 0 }, {}, 0],
    ["it must be answered and somebody is there", { mandatory: true, maxHoldMs: 10 * MINUTE }, { pointer: true }, 600],
    ["it must be answered and nobody is there", { mandatory: true }, { idleS: 250 }, 60],
  ])("expires when %s", async (_, options, { pointer = false, idleS = 0 }, afterS) => {
    overlay.pointerOverControls = pointer;
    desktop.personIdleFor(idleS * 1000);
    const verdict = settle(options);
    // Three hours in steps of one absence poll, longer than the longest hold of two hours.
    for (let s = 0; s < 3 * 60 * 60; s += 15) {
      await vi.advanceTimersByTimeAsync(15_000);
      // Idle time grows with the fake clock. Unless it is reset at each step, the ten-minute card
      // would end after five minutes for want of a person.
      if (!idleS) desktop.personIdleFor(0);
    }
    expect(verdict).toEqual(expired(afterS));
  });

  it("takes the verdict for its own generation only", async () => {
    const judged = awaitSettleVerdict().promise;
    presses.emit("verdict", "refine");
    expect(await judged).toEqual({ kind: "refine" });
    const old = awaitSettleVerdict().promise;
    nextOverlayGeneration();
    expect(await old).toEqual({ kind: "expired" });
    // Asked for with a generation that is already past, so it expires at once without waiting for
    // the clock.
    expect(await awaitSettleVerdict({ generation }).promise).toEqual({ kind: "expired" });
  });

  it("starts its dwell anew when something is asked on it", async () => {
    const verdict = settle({});
    await vi.advanceTimersByTimeAsync(10_000);
    expect(extendSettleHold()).toBe(true);
    // The dwell began anew at 10 s, so the card lasts until 22 s instead of 12.
    await vi.advanceTimersByTimeAsync(12_000);
    expect(verdict).toEqual(expired(22));
    // The card has expired and given up its slot, so there is nothing left to extend.
    expect(extendSettleHold()).toBe(false);
  });
});

describe("a correction's question", () => {
  const pane = { question: "What should I have done?", options: ["Tell me", "Show me"] };

  it("holds the overlay until it is answered, cancelled or too late", async () => {
    const paint = vi.fn(() => true);
    // Each callback runs up to its `await` before the next one starts, so each press reaches only
    // the question just asked.
    const answers = ["Tell me", null].map(async (press) => {
      const answer = ask(paint, generation, Date.now() + MINUTE, pane);
      expect(correctionLadderOwnsOverlay()).toBe(true);
      if (press) presses.emit("answer", press);
      else presses.emit("cancel");
      expect(await answer).toBe(press);
    });
    await Promise.all(answers);
    expect(paint).toHaveBeenCalledWith({ kind: "question", ...pane });
    // The caller allows ten minutes, but a single question is limited to one.
    const late = watch(ask(paint, generation, Date.now() + 10 * MINUTE, pane));
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    expect(late.afterS).toBe(60);
    expect(correctionLadderOwnsOverlay()).toBe(false);
    // When painting is refused, the answer is null at once, and neither hold nor timer is set up.
    expect(await ask(() => false, generation, Date.now() + MINUTE, pane)).toBeNull();
  });
});
