/*
 * Runs the overlay in its own windows on a practice desktop, with screen grabs replaced by plain
 * grey pictures, and checks which picture ends up under the glass. The shade of grey tells where a
 * picture came from, and the log tells how the seed ended. Time moves only when a test advances
 * it, so the delays can be checked to the millisecond, while until waits for work that really is
 * asynchronous, such as the page.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { desktopCapturer, nativeImage } from "electron";
import { beforeEach, expect, test, vi } from "vitest";
import { plainJpeg } from "../../../../dev/practice/engine/pms/plainJpeg.ts";
import { until } from "../../../../test/patience.ts";
import { inPage, useOwnWindows, usePracticeDesktop } from "../../../../test/support/ownWindows.ts";
import { forgetFocusTargets, noteFocusTarget } from "../../engine/handOff/focusTargets.ts";
import type { TitledWindow } from "../../platform/contract.ts";
import { openAutomationOverlay } from "../openAutomationOverlay.ts";
import { getHudDiagnostics } from "../trace/hudDiagnostics.ts";
import {
  discardFramesFolder,
  handleAgentBackdropEvent,
  latestEngineFrameRect,
  makeFramesFolder,
} from "./engineFrames.ts";

useOwnWindows();
const stage = usePracticeDesktop();
// The function that is returned runs after the test and takes the spies off again.
beforeEach(() => {
  forgetFocusTargets();
  return () => vi.restoreAllMocks();
});

/** The screen is of one grey, and is grabbed at once. */
function screenIs(grey: number) {
  const source = { display_id: "1", thumbnail: nativeImage.createFromBuffer(plainJpeg(grey)) };
  return vi.spyOn(desktopCapturer, "getSources").mockResolvedValue([source as Electron.DesktopCapturerSource]);
}

/**
 * Focus alone is not enough: the seed also wants the front process among the run's focus targets,
 * so the window is noted there too.
 */
function bringForward(exe: string): void {
  const hwnd = stage.desktop.openWindow({ title: "Schedule", exe });
  stage.desktop.personFocuses(hwnd);
  noteFocusTarget(stage.desktop.findWindow(hwnd) as TitledWindow);
}

function logged(): () => string {
  const written = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  return () => written.mock.calls.join("");
}

/**
 * Starts at -1, so that a lastSeq still at -1 proves that no frame was taken. A file is written
 * only when content is given, which lets a test announce one that doesn't exist.
 */
function framesOfRun() {
  const lane = { backdropDir: makeFramesFolder() ?? "", lastSeq: -1, isOpen: () => true };
  const announce = (name: string, seq: number, content?: Buffer | string) => {
    const path = join(lane.backdropDir, name);
    mkdirSync(dirname(path), { recursive: true });
    if (content) writeFileSync(path, content);
    return handleAgentBackdropEvent(lane, { path, x: 0, y: 0, w: 1920, h: 1080, seq });
  };
  return { lane, announce };
}

test("the seed is taken once the practice software has settled in front, and lies under the notch", async () => {
  const log = logged();
  screenIs(200);
  openAutomationOverlay();
  // The first attempt, at 320 ms, finds no practice software. The one at 420 sees it in front and
  // lets it settle; the one at 520 has waited the full 100 ms and grabs.
  vi.advanceTimersByTime(400);
  bringForward("OpenDental.exe");
  vi.advanceTimersByTime(120);
  await until(() => log().includes("glass seed"));
  expect(log()).toContain("glass seed late-ok 520 ms after it opened, grab 0 ms");
  await until(() => inPage("overlay", 'document.documentElement.dataset.notchbd === "ready"'));
});

// Firefox is a noted focus target here and is refused as a browser all the same. The black screen
// ends the seed at its first attempt, with no retry.
test.each<[outcome: string, exe: string, grey: number]>([
  ["not-pms", "firefox.exe", 200],
  ["blank", "OpenDental.exe", 0],
])("there is no seed: %s", async (outcome, exe, grey) => {
  const log = logged();
  screenIs(grey);
  bringForward(exe);
  openAutomationOverlay();
  // Enough for the last attempt, at 2920 ms: another poll would fall after the 3000 ms limit.
  vi.advanceTimersByTime(3000);
  await until(() => log().includes(`glass seed none (${outcome})`));
});

test("only a JPEG that really lies in the run's folder is a frame, and only a newer one", async () => {
  openAutomationOverlay();
  const { lane, announce } = framesOfRun();
  const jpeg = plainJpeg(200);
  writeFileSync(join(stage.home, "backdrop-1.jpg"), jpeg);
  // The name and the content are right, but the link leads out of the run's folder.
  symlinkSync(join(stage.home, "backdrop-1.jpg"), join(lane.backdropDir, "backdrop-1.jpg"));
  await announce("backdrop-1.jpg", 1);
  await announce("backdrop-2.png", 2, jpeg);
  await announce("inner/backdrop-3.jpg", 3, jpeg);
  await announce("backdrop-4.jpg", 4);
  await announce("backdrop-5.jpg", 5, "no picture");
  // Still begins like a JPEG, but is larger than the 4 MB limit by the length of the picture.
  await announce("backdrop-6.jpg", 6, Buffer.concat([jpeg, Buffer.alloc(4 * 1024 * 1024)]));
  await announce("backdrop-7.jpg", 7, plainJpeg(0));
  // Only the black picture got as far as the check for blank ones, so it alone is counted, and it
  // doesn't raise lastSeq either.
  expect([lane.lastSeq, latestEngineFrameRect(), getHudDiagnostics().blank.agent]).toEqual([-1, null, 1]);

  // The reads overlap and may finish in either order. If 12 is first, 11 fails the second check
  // for the newest; if 11 is first, 12 still replaces it.
  await Promise.all([announce("backdrop-12.JPEG", 12, jpeg), announce("backdrop-11.jpg", 11, jpeg)]);
  expect(lane.lastSeq).toBe(12);
  discardFramesFolder(lane.backdropDir);
  expect(existsSync(dirname(lane.backdropDir))).toBe(false);
});

test("behind a decision the engine's frame spares a picture of the screen for five seconds", async () => {
  const grab = screenIs(200);
  const overlay = openAutomationOverlay(undefined, { cursorRing: false, agentChrome: true, liveBackdrop: false });
  await framesOfRun().announce("backdrop-1.jpg", 1, plainJpeg(40));
  const ground = (wanted: string) => inPage("overlay", `document.documentElement.dataset.hudGround === "${wanted}"`);
  // At 4900 ms the dark frame still counts as fresh; 200 ms later it is past 5000, and the light
  // screen is grabbed instead.
  vi.advanceTimersByTime(4900);
  overlay.setState({ kind: "error" });
  await until(() => ground("dark"));
  expect(grab).not.toHaveBeenCalled();
  vi.advanceTimersByTime(200);
  overlay.setState({ kind: "error" });
  await until(() => ground("light"));
});

test("no picture of the screen is taken for a recorded visit's island, only for a decision", () => {
  const grab = screenIs(200);
  const overlay = openAutomationOverlay(undefined, { cursorRing: false, agentChrome: true });
  overlay.setState({ kind: "recording" });
  expect(grab).not.toHaveBeenCalled();
  overlay.setState({ kind: "question" });
  expect(grab).toHaveBeenCalledOnce();
});
