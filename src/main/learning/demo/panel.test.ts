import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { callView } from "../../../../dev/gallery/sideCards.ts";
import { press, sees, useOwnWindows } from "../../../../test/support/ownWindows.ts";
import { liveOverlayWindow } from "../../overlay/current.ts";
import { openAutomationOverlay } from "../../overlay/openAutomationOverlay.ts";
import { destroyLiveCallOverlay, updateLiveCallOverlay } from "../../overlay/side/liveCall.ts";
import { presses } from "../../overlay/waits/presses.ts";
import { type ActiveDemo, stopFollowing } from "./activeDemo.ts";
import { DemoFeed } from "./feed/DemoFeed.ts";
import { overlayLearned, overlayRecording, pushTeachListening } from "./panel.ts";

const task = { kind: "custom", displayName: "Letters" } as const;
const saved = { task_signature: "", skill_version: 1, steps: 1, intents: [], deleted_session: true };
const finish = vi.fn();
let demo: ActiveDemo;

useOwnWindows();
beforeEach(() => {
  finish.mockClear();
  const recording: Partial<ActiveDemo> = {
    task,
    startedAtMs: Date.now(),
    eventCount: 0,
    unheard: null,
    overlay: null,
  };
  demo = { ...recording, feed: new DemoFeed("d", () => {}) } as ActiveDemo;
});
afterEach(() => {
  stopFollowing(demo);
  destroyLiveCallOverlay();
});

/** The person goes on with the demo, and presses Finish on somebody else's card. */
function expectUnseen(): void {
  pushTeachListening(demo);
  presses.emit("finish");
  expect([demo.overlay, finish.mock.calls]).toEqual([null, []]);
}

function record(): void {
  overlayRecording(demo, finish);
}

test.each<[string, () => void]>([
  [
    "a run that failed",
    () => {
      record();
      const run = openAutomationOverlay();
      expectUnseen();
      run.setState({ kind: "error" });
      expectUnseen();
      run.destroyIfOwner();
    },
  ],
  [
    "a failure that nobody has dismissed",
    () => {
      record();
      openAutomationOverlay().setState({ kind: "error" });
      vi.advanceTimersByTime(29_999);
      expectUnseen();
      vi.advanceTimersByTime(1);
      pushTeachListening(demo);
    },
  ],
  [
    "the call in which it began",
    () => {
      updateLiveCallOverlay(callView());
      record();
      expect(liveOverlayWindow()).toBeNull();
      updateLiveCallOverlay(callView({ status: "ended" }));
    },
  ],
  [
    "a run that outlasted the call",
    () => {
      updateLiveCallOverlay(callView());
      record();
      const run = openAutomationOverlay();
      updateLiveCallOverlay(callView({ status: "ended" }));
      expectUnseen();
      run.destroyIfOwner();
      vi.advanceTimersByTime(6000);
    },
  ],
])("a demo is in sight again, and can be finished, after %s", async (_, happen) => {
  happen();
  await press("overlay", "Finish teaching");
  await vi.waitFor(() => expect(finish).toHaveBeenCalledOnce());
  stopFollowing(demo);
  liveOverlayWindow()?.destroy();
  expect(liveOverlayWindow()).toBeNull();
});

test.each([
  [null, "Letters is saved", 2500],
  ["all", "Letters is saved. I couldn't hear your spoken notes", 20_000],
  ["the rest", "Letters is saved. The microphone was gone before you had finished", 20_000],
] as const)("with the narration lost (%s) the last pane says %j for %i ms", async (unheard, words, ms) => {
  record();
  stopFollowing(demo);
  demo.unheard = unheard;
  overlayLearned(demo, saved);
  await sees("overlay", words);
  vi.advanceTimersByTime(ms - 1);
  expect(liveOverlayWindow()).not.toBeNull();
  vi.advanceTimersByTime(1);
  expect(liveOverlayWindow()).toBeNull();
});
