// The watcher is a real child; the program's clock is the test's.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readFileSync } from "node:fs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PracticeDesktop } from "../../../../dev/practice/desktop/PracticeDesktop.ts";
import { until } from "../../../../test/patience.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import type { MicGuardStatus } from "../../../shared/channels/clinic/roomListener.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { saveSettings } from "../../base/settings.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { emptyDesktop } from "../../platform/emptyDesktop.ts";
import { getMicGuardStatus, initMicGuard, shutdownMicGuard, syncMicGuardWithSettings } from "./micGuard.ts";

let desktop: PracticeDesktop;

freshHome();
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  desktop = new PracticeDesktop();
  useDesktop(desktop);
});
afterEach(() => {
  shutdownMicGuard();
  vi.useRealTimers();
});

async function becomes(wanted: Partial<MicGuardStatus>): Promise<void> {
  await until(() => expect.objectContaining(wanted).asymmetricMatch(getMicGuardStatus()));
}

function switchTo(enabled: boolean): void {
  saveSettings({ micGuard: { enabled } });
  syncMicGuardWithSettings();
}

test("a low or muted microphone is turned up, and one that is missing is waited for", async () => {
  initMicGuard();
  expect(readFileSync(userDataPath("mic-guard.ps1")).every((byte) => byte < 128)).toBe(true);
  desktop.changeMicrophone({ volumePercent: 85 });
  await becomes({ running: true, volumePercent: 85, corrections: 0, downReason: null });
  desktop.changeMicrophone({ volumePercent: 84 });
  await becomes({ corrections: 1 });
  desktop.changeMicrophone({ volumePercent: 100, muted: true });
  await becomes({ corrections: 2 });
  desktop.changeMicrophone({ device: null, muted: false });
  await becomes({ running: true, lastError: "No microphone was found (0x80070490)" });
  desktop.changeMicrophone({ device: "Casque", volumePercent: 100, muted: false });
  await becomes({ device: "Casque", lastError: null, corrections: 2 });
});

test("a watcher that dies in the middle of a line is started again; one that is switched off isn't", async () => {
  const started = vi.spyOn(desktop, "startPowerShell");
  const { corrections } = getMicGuardStatus();
  initMicGuard();
  desktop.endMicWatcher();
  await becomes({ running: false, downReason: "restarting", corrections });
  syncMicGuardWithSettings();
  vi.advanceTimersByTime(14_999);
  expect(started).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(1);
  await becomes({ running: true, lastError: null });

  const ended = once(started.mock.results[1]?.value as ChildProcess, "close");
  switchTo(false);
  await ended;
  vi.advanceTimersByTime(60_000);
  expect(getMicGuardStatus()).toMatchObject({ enabled: false, running: false, downReason: "disabled" });
  expect(started).toHaveBeenCalledTimes(2);
});

test("a watcher that can't be started is tried eleven times, and again after a save", async () => {
  const started = vi.spyOn(desktop, "startPowerShell").mockImplementation(() => spawn("no-such-powershell"));
  initMicGuard();
  for (let restarts = 0; restarts < 10; restarts += 1) {
    await becomes({ running: false, downReason: "restarting", lastError: "spawn no-such-powershell ENOENT" });
    vi.advanceTimersByTime(15_000);
  }
  await becomes({ running: false, downReason: "too_many_restarts" });
  vi.advanceTimersByTime(7_200_000);
  expect(started).toHaveBeenCalledTimes(11);
  started.mockRestore();
  switchTo(true);
  await becomes({ running: true, lastError: null });
});

test("a letter that is cut in two between pieces of the output arrives whole", async () => {
  const child = spawn("cat");
  vi.spyOn(desktop, "startPowerShell").mockReturnValue(child);
  initMicGuard();
  const output = Buffer.from('no JSON\n{"kind":"status","device":"Micro du côté"}\r\n');
  const cut = output.indexOf("ô") + 1;
  child.stdin.write(output.subarray(0, cut));
  await once(child.stdout, "data");
  child.stdin.write(output.subarray(cut));
  await becomes({ device: "Micro du côté", volumePercent: null });
});

test("nothing is started without its script, or anywhere but on Windows", () => {
  mkdirSync(userDataPath("mic-guard.ps1", "in the way"), { recursive: true });
  initMicGuard();
  expect(getMicGuardStatus()).toMatchObject({ running: false, downReason: "script_write_failed" });
  shutdownMicGuard();
  useDesktop(emptyDesktop);
  initMicGuard();
  expect(getMicGuardStatus()).toMatchObject({ enabled: true, running: false, downReason: "stopped" });
});
