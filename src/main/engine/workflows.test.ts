/*
 * Runs the two on-screen workflows and the pause control against a practice engine in a home of
 * its own. `walk` tells the engine how to behave, starts the chart walk, then reads back the two
 * files it left, so a test sees the returned result beside the parsed schedule and patients. The
 * pause tests take the environment and the hooks from one control, since the engine has to watch
 * the same channel that the hooks use.
 */
import { existsSync, fsyncSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { testEngine } from "../../../dev/practice/engine/testEngine.ts";
import { type EngineWishes, wish } from "../../../dev/practice/engine/wishes.ts";
import { PATIENCE_MS } from "../../../test/patience.ts";
import { killAllInflightChildren } from "./process/children.ts";
import { parseChartsJsonl } from "./rows/chartPatients.ts";
import { isEmptyDayRead, parseSchedulesJson } from "./rows/schedule/scheduleSidecar.ts";
import { createPauseControl } from "./run/pauseControl.ts";
import {
  type ChartWalk,
  chartsJsonlPath,
  runChartOdontogramWorkflow,
  runImportTodaysChartsWorkflow,
  scheduleSidecarPath,
} from "./workflows.ts";

vi.mock("electron", () => ({
  app: { isPackaged: false, getAppPath: () => "/nowhere/tarnel" },
  BrowserWindow: { getAllWindows: () => [] },
}));
// Spying leaves the real file functions at work and only records their calls, which the pause test
// needs to see whether `fsyncSync` was used.
vi.mock("node:fs", { spy: true });

const home = testEngine();

/**
 * One chart walk from wish to parsed files. The wishes are spread after the quick default pace and
 * the options after the usual arguments, so a test can override either.
 */
async function walk(wishes: EngineWishes, options: Partial<ChartWalk> = {}) {
  wish(home, { paceMs: 1, ...wishes });
  const outputPath = chartsJsonlPath(home, "walk");
  const about = { pmsId: "opendental", pmsVersion: "24.4", outputPath, focusHwnd: "42", timeoutMs: PATIENCE_MS };
  const result = await runImportTodaysChartsWorkflow({ ...about, ...options });
  const capture = { measuredCaptureWidth: 1920, measuredDpiScale: 1 };
  const schedule = await parseSchedulesJson(scheduleSidecarPath(outputPath), capture);
  // A walk may end before it has written rows, so a file that can't be read counts as no patients
  // here.
  const patients = await parseChartsJsonl(outputPath, "open-dental-cua", () => "active").catch(() => []);
  return { result, schedule, patients };
}

test("a chart walk brings today's patients and their appointments", async () => {
  const { result, schedule, patients } = await walk({});
  expect(result).toMatchObject({ success: true, output_path: expect.any(String), detail: "10 charts read" });
  expect(patients.map(({ lastName }) => lastName)).toContain("O'Dell");
  expect(schedule.appointments).toHaveLength(10);
  expect(schedule.appointments[0]).toMatchObject({ patientExternalId: "101", providerExternalId: "Claire Gagnon" });
});

test("an empty day, a day nobody asked for and an unreadable schedule are told apart", async () => {
  const empty = await walk({ day: "empty" });
  expect(empty.result).toMatchObject({ success: true, output_path: null });
  expect(isEmptyDayRead(empty.schedule)).toBe(true);
  // The wrong day must not pass for an empty one, or a full day would look as if nobody were
  // booked.
  expect(isEmptyDayRead((await walk({ day: "wrong day" })).schedule)).toBe(false);
  const { schedule } = await walk({ day: "schedule_too_narrow" });
  expect(schedule.scheduleReadRefusal?.reason).toBe("schedule_too_narrow");
});

test("a walk that gives up says where, and keeps what it has read", async () => {
  const fails = { reason: "click target not located", at: "Open chart" };
  const { result, patients } = await walk({ fails, patientsFirst: 2 });
  // The summary comes through as the engine gave it, and the rows of the two patients read before
  // the failure are still in the output file.
  expect(result).toMatchObject({
    success: false,
    detail: "stopped at replay: 2/10 patients",
    summary: { escalation_reason: fails.reason, escalation_action_desc: fails.at },
  });
  expect(patients).toHaveLength(2);
});

test("without a result, a stop is a result and a crash is an error", async () => {
  // Kills the child as soon as it is spawned, so the run ends as cancelled by the program with
  // nothing on stdout. The workflow then fills in its defaults instead of throwing.
  const onChildSpawned = () => void killAllInflightChildren();
  expect((await walk({ trouble: "hangs" }, { onChildSpawned })).result).toEqual({
    success: false,
    output_path: null,
    file_size_bytes: 0,
    detail: "",
    summary: null,
    cancelled: true,
  });
  // No result, no cancelling and no signal leads to the failure error, which quotes the exit code
  // and stderr. The `s` flag lets the dot run across line breaks in that quote.
  await expect(walk({ trouble: "crashes at once" })).rejects.toThrow(
    /^The on-screen agent's run \('import-todays-charts'\) exited with code 1\. Last stderr: .*as asked/s,
  );
  // A signal that the program did not send itself also throws, but as the cancelled error, which
  // names the signal.
  await expect(walk({ trouble: "crashes half-way" })).rejects.toThrow("was cancelled (signal SIGABRT)");
});

test("findings are charted from their plan", async () => {
  wish(home, { paceMs: 1 });
  const planPath = join(home, "plan.json");
  writeFileSync(planPath, JSON.stringify({ items: [{ id: "a" }, { id: "b" }] }));
  const written = await runChartOdontogramWorkflow({ planPath, pmsVersion: "24.4", timeoutMs: PATIENCE_MS });
  expect(written).toMatchObject({ success: true, attempted: 2, completed: 2, items: [{ id: "a" }, { id: "b" }] });
});

test("a pause waits for no disk, and is renewed while a person works on, since the engine takes an old one for over", ({
  onTestFinished,
}) => {
  onTestFinished(() => void vi.useRealTimers());
  // The spy is shared by the whole file, so calls from earlier tests have to be forgotten before
  // this one counts.
  vi.mocked(fsyncSync).mockClear();
  vi.useFakeTimers();
  const control = createPauseControl("opendental-walk");
  const { onPause, onResume } = control.monitorHooks();
  const { CORVANE_CUA_PAUSE_FILE: file = "" } = control.envForChild();
  onPause();
  vi.advanceTimersByTime(60_000);
  // The file holds a time in milliseconds. After a pause of 60 seconds it is less than 2 seconds
  // old, so it must have been written again in the meantime.
  expect(Date.now() - Number(readFileSync(file, "utf8"))).toBeLessThan(2000);
  expect(fsyncSync).not.toHaveBeenCalled();
  onResume();
  expect(existsSync(file)).toBe(false);
});

test.each(["file", "words"])("a person at work holds the engine, by %s", async (by) => {
  if (by === "words") vi.stubEnv("CORVANE_CUA_STDIN_CONTROL", "1");
  const control = createPauseControl("opendental-walk");
  const { onPause, onResume } = control.monitorHooks();
  // Takes the file's path out of the rest, so that each case gives the engine one channel only.
  // With both, a broken one could hide behind the other.
  const { CORVANE_CUA_PAUSE_FILE: file = "", ...words } = control.envForChild();
  const lines: string[] = [];
  const walking = walk(
    { paceMs: 30 },
    {
      envOverride: by === "words" ? words : { CORVANE_CUA_PAUSE_FILE: file },
      onChildSpawned: control.attachChild,
      onStderrLine: (line) => lines.push(line),
    },
  );

  // The pause has to fall into a walk that is under way, so wait for its first word about a chart.
  await vi.waitFor(() => expect(lines.join()).toContain("chart"), PATIENCE_MS);
  onPause();
  await vi.waitFor(() => expect(lines.at(-1)).toBe("[agentic] paused"), PATIENCE_MS);
  const linesWhenPaused = lines.length;
  // At a pace of 30 ms, 1500 ms would leave room for about fifty paces, so an unchanged number of
  // lines shows that the engine really stands still.
  await sleep(1500);
  expect(lines).toHaveLength(linesWhenPaused);
  onResume();
  expect((await walking).result.success).toBe(true);
  // Counting from zero, the former number of lines is the index of the first line after the pause.
  expect(lines[linesWhenPaused]).toBe("[agentic] resumed");
});
