import { beforeEach, expect, test, vi } from "vitest";
import { armCorrectionForRunEnd } from "../ports.ts";
import {
  endLiveRunForCorrection,
  hasLiveRun,
  liveRunIsCorrectable,
  noteDemoStarting,
  registerLiveTeachRun,
} from "./liveTeachRun.ts";

const settings = vi.hoisted(() => ({ teach: { enabled: true } }));
vi.mock("../../base/settings.ts", () => ({ getSettings: () => settings }));

const arm = vi.fn((_run: object) => true);
armCorrectionForRunEnd.connect(arm);
beforeEach(() => {
  arm.mockClear();
  settings.teach.enabled = true;
});

function liveRun(taskId: string, step: number | null = 4) {
  const killForTeach = vi.fn();
  const about = { runId: `live_${taskId}`, taskId, pmsId: "opendental" };
  return { killForTeach, about, withdraw: registerLiveTeachRun({ ...about, currentStep: () => step, killForTeach }) };
}

test("a person who ends a run to correct it is asked at its end", () => {
  const { killForTeach, about } = liveRun("import-todays-charts");
  expect(endLiveRunForCorrection()).toBe(true);
  expect(arm).toHaveBeenCalledWith({ ...about, step: 4, code: "user_reported" });
  expect(killForTeach).toHaveBeenCalledTimes(1);
  liveRun("read-chart", 1000);
  endLiveRunForCorrection();
  expect(arm.mock.lastCall?.[0]).toMatchObject({ step: null });
});

test("a run goes on when it can't be corrected", () => {
  const { killForTeach } = liveRun("import-todays-charts");
  arm.mockReturnValueOnce(false);
  expect(endLiveRunForCorrection()).toBe(false);
  arm.mockImplementationOnce(() => {
    throw new Error("no chooser");
  });
  expect(endLiveRunForCorrection()).toBe(false);
  settings.teach.enabled = false;
  expect(endLiveRunForCorrection()).toBe(false);
  expect(killForTeach).not.toHaveBeenCalled();
  liveRun("claim-status");
  expect(liveRunIsCorrectable()).toBe(false);
});

test("a demonstration ends the run registered last; an older one can't withdraw it", () => {
  const older = liveRun("read-chart");
  const newer = liveRun("read-chart");
  older.withdraw();
  expect(hasLiveRun()).toBe(true);
  expect(noteDemoStarting()).toBe(true);
  expect(newer.killForTeach).toHaveBeenCalledTimes(1);
  expect(older.killForTeach).not.toHaveBeenCalled();
  expect(noteDemoStarting()).toBe(false);
});
