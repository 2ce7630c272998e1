import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { PracticeDesktop } from "../../../../../dev/practice/desktop/PracticeDesktop.ts";
import { freshHome } from "../../../../../test/support/freshHome.ts";
import { clearRuntimeOverrides, getRuntimeEnvOverrides } from "../../../engine/process/overrides.ts";
import { useDesktop } from "../../../platform/desktop.ts";
import { emptyDesktop } from "../../../platform/emptyDesktop.ts";
import { approveTool, setApprovalSink } from "./approval.ts";
import { runTool } from "./runTool.ts";

const home = freshHome();
const publish = vi.fn();
const KNOB = { key: "CORVANE_MOUSE_SPEED_MULT", value: 2, reason: "Slower" };
let desktop: PracticeDesktop;

beforeEach(() => {
  for (const name of ["USERPROFILE", "TMPDIR", "TEMP"]) vi.stubEnv(name, home());
  desktop = new PracticeDesktop();
  useDesktop(desktop);
  publish.mockReset();
  setApprovalSink({ publish });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  clearRuntimeOverrides();
});

async function run(name: string, input: unknown = {}) {
  const result = await runTool(name, input, new AbortController().signal);
  return result.ok ? JSON.parse(result.content) : result.error;
}

function put(path: string, text: string): void {
  mkdirSync(dirname(home(path)), { recursive: true });
  writeFileSync(home(path), text);
}

it.each<[string, unknown, string]>([
  ["constructor", {}, "unknown tool: constructor"],
  ["count_uia_controls", { hwnd: "0x1A" }, "hwnd must be a decimal integer string"],
  ["count_uia_controls", null, "hwnd must be a decimal integer string"],
  ["check_process_running", { exe_name: "a\\b" }, "exe_name must be alphanumeric"],
  ["check_process_running", { exe_name: ["Dentrix"] }, "exe_name must be text"],
  ["probe_uia_coverage", { pms_id: "Open Dental" }, "pms_id must be a short lowercase profile id"],
  ["set_runtime_env_var", { ...KNOB, key: "PATH" }, "env var 'PATH' is not in the approved-tuning allowlist"],
  ["set_runtime_env_var", { ...KNOB, value: "x".repeat(201) }, "value contains forbidden characters"],
  ["set_runtime_env_var", { ...KNOB, value: "1\nPATH=" }, "value contains forbidden characters"],
  ["set_runtime_env_var", { ...KNOB, value: {} }, "value must be text"],
  ["retry_doctor_step", { phase: 3 }, "phase must be detection|connection|smoke_test, got: 3"],
  ["propose_fix", { recipe_json: "{" }, "recipe_json is not valid JSON"],
  ["propose_fix", { recipe_json: 7 }, "recipe rejected: recipe must be an object"],
])("%s refuses %j before anybody is asked", async (name, input, error) => {
  expect(await run(name, input)).toContain(error);
  expect(publish).not.toHaveBeenCalled();
});

it("lists windows and processes without PowerShell, and never calls an unreadable list empty", async () => {
  const hwnd = desktop.openWindow({ title: "Chart", exe: "Dentrix.exe" });
  desktop.startProcess({ exe: "DENTRIX.EXE" });
  expect(await run("list_visible_windows")).toEqual([
    { pid: expect.any(Number), processName: "Dentrix", title: "Chart", hwnd },
  ]);
  expect(await run("check_process_running", { exe_name: "dentrix.EXE" })).toEqual({
    exeName: "dentrix.EXE",
    running: true,
    count: 2,
  });
  expect(await run("check_process_running", { exe_name: "Dent" })).toMatchObject({ running: false, count: 0 });
  expect(desktop.scriptsRun()).toBe(0);

  useDesktop(emptyDesktop);
  for (const name of ["list_visible_windows", "check_process_running"]) {
    expect(await run(name, { exe_name: "Dentrix" })).toContain("can't be read");
  }
});

it.each([
  ["oops", 0, "tree-empty"],
  ["4", 4, "tree-empty"],
  ["49\r\n", 49, "sparse"],
  ["50", 50, "rich"],
])("reads a control count of %j", async (printed, controlCount, verdict) => {
  const script = vi.spyOn(desktop, "runPowerShell").mockResolvedValue(printed);
  const interpretation = expect.stringContaining(verdict);
  expect(await run("count_uia_controls", { hwnd: 65552 })).toEqual({ hwnd: "65552", controlCount, interpretation });
  expect(script).toHaveBeenCalledWith(expect.not.stringContaining("65552"), {
    inputs: { CORVANE_COUNTED_WINDOW: "65552" },
    timeoutMs: 15_000,
  });
});

it("samples the newest chart file", async () => {
  expect(await run("inspect_chart_jsonl")).toEqual({ found: false, message: "no JSONL files" });
  put("corvane-od-charts/z-old.jsonl", "{}");
  utimesSync(home("corvane-od-charts/z-old.jsonl"), 0, 0);
  put("corvane-od-charts/new.jsonl", `1\r\n\n{torn\n${"2\n".repeat(6)}`);
  expect(await run("inspect_chart_jsonl")).toMatchObject({
    totalLines: 8,
    validRows: 7,
    parseErrors: [expect.stringMatching(/^Line 2: /)],
    sampleRows: [1, 2, 2, 2, 2],
  });
});

it("reads the last steps of the newest run, by their number", async () => {
  expect(await run("read_recent_cua_log")).toMatchObject({ found: false });
  put(".corvane-cua/audit/fast_path/old/step_1.json", "{}");
  utimesSync(home(".corvane-cua/audit/fast_path/old"), 0, 0);
  const steps = { 2: '{"step":2}', 9: '{"step":9,"reasoning":"a"}', 10: "null", 11: '{"step":11,"reasoning":"b"}' };
  for (const [n, text] of Object.entries(steps)) put(`.corvane-cua/audit/agentic/new/step_${n}.json`, text);
  put(".corvane-cua/audit/agentic/no-run.txt", "");
  const tail = async (lines: unknown) => (await run("read_recent_cua_log", { lines })).tail;
  expect(await run("read_recent_cua_log", { lines: 3 })).toMatchObject({
    totalSteps: 4,
    tail: "[step 9] a\n\n[step 11] b",
  });
  expect([await tail(0), await tail("all")]).toEqual(["[step 11] b", "[step 2] \n\n[step 9] a\n\n[step 11] b"]);
});

it("keeps the assistant's journal under its ceiling", async () => {
  const journal = (...entries: object[]) =>
    put(
      "Corvane Tarnel/assistant-journal/advisor-journal.jsonl",
      entries.map((entry) => `${JSON.stringify(entry)}\n`).join(""),
    );
  const read = (count: unknown) => run("read_recent_assistant_log", { count });
  journal(...Array(25).fill({ tools: Array(17).fill({}) }));
  expect(await Promise.all([0, 50, "x"].map(read))).toMatchObject([{ count: 1 }, { count: 20 }, { count: 5 }]);
  expect(await read(1)).toEqual({ count: 1, entries: [{ tools: Array(15).fill({}), toolsElided: 2 }] });
  journal({ question: "old" }, { question: "x".repeat(60_001) });
  expect(await read(5)).toMatchObject({
    count: 1,
    truncated: true,
    note: expect.stringMatching(/^1 older entry omitted/),
  });
});

it("heeds only the first answer, and none after ten minutes or without a page to ask", async () => {
  vi.useFakeTimers();
  const declined = { applied: false, reason: "user declined" };
  const answer = (...answers: boolean[]) => answers.map((yes) => approveTool(publish.mock.lastCall?.[0].id, yes));
  const twice = run("set_runtime_env_var", KNOB);
  answer(false, true);
  const late = run("set_runtime_env_var", KNOB);
  vi.advanceTimersByTime(10 * 60_000);
  answer(true);
  expect([await twice, await late, getRuntimeEnvOverrides()]).toEqual([declined, declined, {}]);

  const inTime = run("set_runtime_env_var", KNOB);
  vi.advanceTimersByTime(10 * 60_000 - 1);
  answer(true, false);
  expect([await inTime, getRuntimeEnvOverrides()]).toMatchObject([{ applied: true }, { [KNOB.key]: "2" }]);
  setApprovalSink(null);
  expect(await run("set_runtime_env_var", KNOB)).toEqual(declined);
});

it("says that no retry ran when there is no wizard", async () => {
  publish.mockImplementation(({ id }) => approveTool(id, true));
  const answer = await run("retry_doctor_step", { phase: "detection" });
  expect(answer).toEqual({ applied: false, reason: expect.stringContaining("not been started") });
});
