/*
 * Opens overlays and call cards, gives them states, and then looks at the pointer's window, its
 * page and whether the practice desktop still shows the system pointer. The module state in
 * agentPointer.ts and systemCursor.ts is shared by the tests. What depends on a page having loaded
 * is awaited through shows or until, while polls, holds and the watchdog are reached by advancing
 * timers.
 */
import { powerMonitor } from "electron";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { callView } from "../../../../dev/gallery/sideCards.ts";
import { until } from "../../../../test/patience.ts";
import { inPage, screen, stateOf, useOwnWindows, usePracticeDesktop } from "../../../../test/support/ownWindows.ts";
import { saveSettings } from "../../base/settings.ts";
import { cedeForegroundToPMS } from "../../engine/handOff/cede.ts";
import { windowOf } from "../../webApp/windows.ts";
import { updateScribeHud } from "../cards/scribe.ts";
import { openAutomationOverlay } from "../openAutomationOverlay.ts";
import { destroyLiveCallOverlay, updateLiveCallOverlay } from "../side/liveCall.ts";
import { openAgentLane } from "../trace/agentLane.ts";
import { cursorRingSnapshot, reapplyCursorRing, watchScreenLock } from "./agentPointer.ts";

useOwnWindows();
const stage = usePracticeDesktop();
// Once for the file, since each call would add two more listeners to powerMonitor.
beforeAll(watchScreenLock);
afterEach(destroyLiveCallOverlay);
// The size is read once.
beforeEach(() => void vi.spyOn(stage.desktop, "registryValue").mockReturnValue(48 as never));

const systemPointerShows = () => stage.desktop.systemCursorShown();

/** Waits until a person sees the pointer that way. */
async function shows(look: string, mode: string): Promise<void> {
  const wanted = `document.getElementById("${look}")?.checkVisibility() && document.documentElement.dataset.mode === "${mode}"`;
  await until(() => stateOf("pointer")?.visible && inPage("pointer", wanted));
}

/**
 * The mocked size of 48 gives a scale of 48 / 32 = 1.5, so the tip lies 30 * 1.5 = 45 inside the
 * window's corner on both axes. The default of 16 ms is one poll; without a window the result is
 * NaN.
 */
function tipAfterMoveTo(x: number, y: number, ms = 16): number[] {
  screen.cursor = { x, y };
  vi.advanceTimersByTime(ms);
  const { bounds } = stateOf("pointer") ?? {};
  return [Number(bounds?.x) + 45, Number(bounds?.y) + 45];
}

test("it stands in for the system pointer while the agent drives, and only once it can be seen", async () => {
  const superseded = openAutomationOverlay();
  const overlay = openAutomationOverlay();
  // The page hasn't loaded yet, so isShown is false and dress leaves the system pointer alone.
  expect(systemPointerShows()).toBe(true);
  await shows("costume", "driving");
  cedeForegroundToPMS();
  // Its generation is no longer the current one, so decideRing ignores this error, which from the
  // owner would hide the pointer.
  superseded.setState({ kind: "error" });
  expect(stateOf("pointer")).toMatchObject({
    visible: true,
    clickThrough: true,
    focusable: false,
    hiddenFromCapture: true,
  });
  expect(systemPointerShows()).toBe(false);
  expect(await inPage("pointer", "typeof corvaneTarnel")).toBe("undefined");
  // getBBox measures before CSS transforms, so these are the widths of the outlines at scale 1,
  // although the pointer's scale is 1.5.
  const widths = "[...document.querySelectorAll('.arrowhead, #windows-arrow')].map((arrow) => arrow.getBBox().width)";
  expect(await inPage("pointer", widths)).toEqual([expect.closeTo(12.4), expect.closeTo(14.1)]);

  overlay.setState({ kind: "running", steps: [], pausedAtMs: 0 });
  expect(systemPointerShows()).toBe(true);
  await shows("costume", "paused");
  overlay.setState({ kind: "running", steps: [] });
  overlay.destroy();
  expect([windowOf("pointer"), systemPointerShows()]).toEqual([null, true]);
});

test("it follows the mouse to a display of another scale, and stays while the engine asks", () => {
  screen.arrange([
    { bounds: { x: 0, y: 0, width: 1920, height: 1080 } },
    { bounds: { x: 1920, y: 0, width: 1536, height: 864 }, scaleFactor: 1.25 },
  ]);
  openAutomationOverlay();
  const lane = openAgentLane({ protectFile: "unused", journal: () => {} });
  expect(tipAfterMoveTo(2205, 445)).toEqual([2205, 445]);
  expect(stateOf("pointer")?.bounds).toMatchObject({ width: 112, height: 120 });

  // The 20000 ms are cut to RING_HOLD_MAX_MS, 8000: after 7990 ms the pointer still stands, and 32
  // ms later a poll has moved it.
  lane.takeLine("[pointer] hold=on ms=20000");
  expect(tipAfterMoveTo(300, 300, 7990)).toEqual([2205, 445]);
  expect(tipAfterMoveTo(300, 300, 32)).toEqual([300, 300]);
  lane.takeLine("[pointer] hold=on");
  expect(tipAfterMoveTo(400, 400)).toEqual([300, 300]);
  // Ending the lane drops the hold and follows the mouse at once, so no timer has to advance.
  lane.end();
  expect(tipAfterMoveTo(400, 400, 0)).toEqual([400, 400]);
});

test("a lock, the settings and a run that has fallen silent give the system pointer back", async () => {
  openAutomationOverlay();
  await shows("costume", "driving");
  powerMonitor.emit("lock-screen");
  expect([windowOf("pointer"), systemPointerShows()]).toEqual([null, true]);
  // apply stored the input before it hid the pointer, so the unlock can show the same run again
  // without a new state.
  powerMonitor.emit("unlock-screen");
  await shows("costume", "driving");

  saveSettings({ appearance: { cursorRing: false } });
  reapplyCursorRing();
  expect([windowOf("pointer"), systemPointerShows()]).toEqual([null, true]);
  saveSettings({ appearance: { agentOverlay: "card" } });
  reapplyCursorRing();
  await shows("contour", "driving");
  expect(systemPointerShows()).toBe(true);

  // Reapplying doesn't rearm the watchdog, so this reaches RING_WATCHDOG_MS. hideCursorRing has
  // then forgotten the input, and another reapply can't bring the pointer back.
  vi.advanceTimersByTime(300_000);
  reapplyCursorRing();
  expect(windowOf("pointer")).toBeNull();
});

test.each<[string, (window: Electron.BrowserWindow) => void]>([
  ["closes", (window) => window.destroy()],
  ["loses its page", (window) => window.webContents.forcefullyCrashRenderer()],
])("when its window %s the system pointer is back, until the next state brings another", async (_, lose) => {
  const overlay = openAutomationOverlay();
  await shows("costume", "driving");
  lose(windowOf("pointer") as Electron.BrowserWindow);
  await until(() => systemPointerShows() && !windowOf("pointer"));
  overlay.setState({ kind: "running", steps: [] });
  await shows("costume", "driving");
});

test("a run on a call's card has the pointer too", async () => {
  updateLiveCallOverlay(callView());
  const proxy = openAutomationOverlay();
  await shows("costume", "driving");
  proxy.setState({ kind: "question" });
  await shows("costume", "paused");
  proxy.destroy();
  expect(windowOf("pointer")).toBeNull();
});

test("a recording's card from before the call leaves that run its pointer", () => {
  updateScribeHud({});
  updateLiveCallOverlay(callView());
  const proxy = openAutomationOverlay();
  const pointer = windowOf("pointer");
  // A recording state from the owner would hide the pointer, but paintState returns before it
  // syncs the pointer while a run is on the call's card.
  updateScribeHud({});
  updateScribeHud(null);
  vi.advanceTimersByTime(480);
  expect([windowOf("overlay"), pointer?.isDestroyed()]).toEqual([null, false]);
  expect(cursorRingSnapshot()).toMatchObject({ mode: "driving", polling: true, cursorScale: 1.5 });
  proxy.destroy();
  expect(cursorRingSnapshot()).toMatchObject({ mode: null, polling: false, windowAlive: false });
});

test("the newest run has the pointer, be it on the overlay or on a call's card", () => {
  const modes: unknown[] = [];
  const note = () => modes.push(cursorRingSnapshot().mode);
  for (const kind of ["running", "error"] as const) {
    const earlier = openAutomationOverlay();
    updateLiveCallOverlay(callView());
    const onCard = openAutomationOverlay();
    // Were the superseded run still heard, this question would turn the mode to paused; the late
    // success below would likewise make it null.
    earlier.setState({ kind: "question" });
    note();
    onCard.setState({ kind, steps: [] });
    updateLiveCallOverlay(callView({ status: "ended" }));
    openAutomationOverlay();
    onCard.setState({ kind: "success" });
    onCard.destroyIfOwner();
    note();
  }
  expect(modes).toEqual(Array(4).fill("driving"));
});

// Last: a refused hide holds for the rest of the process.
test("a refused release is tried again, and after a refused hide the outline goes around the system pointer", async () => {
  const overlay = openAutomationOverlay();
  await shows("costume", "driving");
  stage.desktop.magnificationIs("refuses");
  // The refused release leaves hidden true in systemCursor.ts, although the pointer's window is
  // already gone, so the destroy below can try the release again.
  overlay.setState({ kind: "success" });
  expect(systemPointerShows()).toBe(false);
  stage.desktop.magnificationIs("works");
  overlay.destroy();
  expect(systemPointerShows()).toBe(true);

  stage.desktop.magnificationIs("refuses");
  // Magnification has already started, so the look begins as costume; the refused hide then makes
  // dress fall back to contour.
  openAutomationOverlay();
  await shows("contour", "driving");
});
