import { afterEach, expect, it, vi } from "vitest";
import { powerMonitor } from "../../../../dev/electron/workstation/powerMonitor.ts";
import { IdleWindowDetector } from "./IdleWindowDetector.ts";
import { type IdlePolicy, isWorkstationIdle, workstationIdleSeconds } from "./idle.ts";

vi.mock("electron", () => import("../../../../dev/electron/workstation/powerMonitor.ts"));

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  powerMonitor.setLocked(false);
});

it.each<[seconds: number, locked: boolean, IdlePolicy, idle: boolean]>([
  [89, false, {}, false],
  [90, false, {}, true],
  [1, true, { idleThresholdSeconds: 600 }, true],
  [9000, true, { treatLockedAsIdle: false }, false],
])("after %i s, locked: %s, with %j, idle is %s", (seconds, locked, policy, idle) => {
  powerMonitor.idleSeconds = seconds;
  powerMonitor.setLocked(locked);
  expect(isWorkstationIdle(policy)).toBe(idle);
});

it("takes somebody to be there when Windows doesn't answer", () => {
  vi.spyOn(powerMonitor, "getSystemIdleTime").mockImplementation(() => {
    throw new Error("no answer");
  });
  expect([isWorkstationIdle(), workstationIdleSeconds()]).toEqual([false, null]);
});

it("tells each change once, and nothing after its stop", () => {
  vi.useFakeTimers();
  const heard: string[] = [];
  const detector = new IdleWindowDetector()
    .on("enter-idle", () => heard.push("idle"))
    .on("exit-idle", () => heard.push("busy"));
  powerMonitor.idleSeconds = 90;
  detector.start();
  detector.start();
  powerMonitor.idleSeconds = 0;
  vi.advanceTimersByTime(10_000);
  powerMonitor.setLocked(true);
  detector.stop();
  powerMonitor.setLocked(false);
  powerMonitor.setLocked(true);
  vi.advanceTimersByTime(10_000);
  expect([heard, detector.getState()]).toEqual([["idle", "busy", "idle"], { idle: false, available: false }]);
});
