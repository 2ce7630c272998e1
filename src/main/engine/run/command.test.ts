/*
 * Drives runCUACommand against a practice engine that runs as a real child process and misbehaves
 * as its wishes ask. The run helper passes those wishes through the environment and waits until
 * the failure report has come, so that the journal index can be read straight afterwards. Between
 * them the tests cover results, time limits, cancellation, engines that can't start, and those who
 * watch a screen run. After each test no child may still be counted.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testEngine } from "../../../../dev/practice/engine/testEngine.ts";
import { type EngineWishes, WISHES_VARIABLE } from "../../../../dev/practice/engine/wishes.ts";
import { PATIENCE_MS } from "../../../../test/patience.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { emptyDesktop } from "../../platform/emptyDesktop.ts";
import { beginRepairCommit, endRepairCommit } from "../gates/repairCommit.ts";
import { parseLastJsonObject } from "../output/result.ts";
import { unwatched, watchScreenRun } from "../ports.ts";
import { spawnCaptureHelperChild } from "../process/captureHelper.ts";
import {
  inflightChildCount,
  killAllInflightChildren,
  killEveryEngineChild,
  noteCancelledChild,
  runtimeChildCount,
} from "../process/children.ts";
import { type CuaRunOptions, runCUACommand } from "./command.ts";

// A spy keeps the real spawn, so engines do start, and records its calls for the check of the
// spawn options.
vi.mock("node:child_process", { spy: true });
vi.mock("electron", () => ({
  app: { isPackaged: false, getAppPath: () => "/nowhere/tarnel" },
  BrowserWindow: { getAllWindows: () => [] },
}));

const home = testEngine();

// Reading the index also deletes it, so this drops rows that an earlier test left unread.
beforeEach(() => void journalRows());
afterEach(() => expect([inflightChildCount(), runtimeChildCount()]).toEqual([0, 0]));

const BOOKING = [
  ...["book-appointment", "--pms", "opendental", "--pms-version", "24", "--real", "--procedure", "Recall"],
  ...["--time", "10:00", "--patient-id", "104", "--patient-name", "Théo Bélanger"],
];

/** Answers once a failure is filed too. */
function run(wishes: EngineWishes = {}, options: CuaRunOptions = {}, args = BOOKING) {
  const wished = { [WISHES_VARIABLE]: JSON.stringify({ paceMs: 5, ...wishes }) };
  // Later spreads win, so a test's own envOverride can replace both the dry-run setting and the
  // wishes.
  const envOverride = { CORVANE_DRY_RUN: "false", ...wished, ...options.envOverride };
  // Settled by the failure report, which runCUAWork gives once in its outer finally, with null
  // when nothing was filed. So even a run that is refused before it starts doesn't leave the
  // helper waiting.
  const filed = Promise.withResolvers<void>();
  const onRunFailureReport: CuaRunOptions["onRunFailureReport"] = (report) => {
    options.onRunFailureReport?.(report);
    filed.resolve();
  };
  // The wrapped onRunFailureReport has to come after the options, or a test's own callback would
  // replace it and the promise would never resolve. The finally passes the run's result or
  // rejection on unchanged.
  return runCUACommand(args, { timeoutMs: PATIENCE_MS, ...options, envOverride, onRunFailureReport }).finally(
    () => filed.promise,
  );
}

/** What the journal index was told since the last call. */
function journalRows(): Record<string, unknown>[] {
  const index = join(home, "Corvane Tarnel", "watchtower", "journal-index.jsonl");
  const text = existsSync(index) ? readFileSync(index, "utf8").trim() : "";
  rmSync(index, { force: true });
  return text ? text.split("\n").map((row) => JSON.parse(row)) : [];
}

/**
 * Node keeps both fields null until the process has exited, then sets one of them: the code after
 * a normal exit, the signal after a kill.
 */
const isAlive = (child: ChildProcess) => child.exitCode === null && child.signalCode === null;

test("a run gives its result, its lines and a row in the journal", async () => {
  const lines: string[] = [];
  const onRunFailureReport = vi.fn();
  const result = await run({}, { onStderrLine: (line) => lines.push(line), onRunFailureReport });
  expect(result).toMatchObject({ exitCode: 0, signal: null, cancelled: null });
  expect(parseLastJsonObject(result.stdout)).toMatchObject({ success: true, apptId: "216" });
  expect(lines).toContain("[thought] Entering Théo Bélanger.");
  expect(lines.filter((line) => line.startsWith("[pointer]"))).toEqual([]);
  // Hearing adds a line to the kept text in the same step that hands it to the caller, so the two
  // agree as long as the output stays below the 65,536 characters kept.
  expect(result.stderr).toBe(lines.map((line) => `${line}\n`).join(""));
  expect(onRunFailureReport.mock.calls).toEqual([[null]]);
  expect(journalRows()).toMatchObject([{ kind: "run", task: "book-appointment", lane: "cli", exitCode: 0 }]);
  // Else Windows would open a console over the practice software.
  expect(vi.mocked(spawn).mock.calls.map(([, , options]) => options.windowsHide)).toEqual([true]);
});

// Two rows lean on details of Hearing. The split bytes come out whole because setEncoding holds an
// unfinished UTF-8 character until its remaining bytes arrive. The flood of errors must leave
// exactly 65,536 characters, the size of the kept tail; the s flag lets the dot count line ends
// too.
test.each<[EngineWishes["trouble"], object]>([
  ["crashes at once", { exitCode: 1, stdout: "", stderr: expect.stringContaining("crashed, as asked") }],
  ["ends without a result", { exitCode: 0, stdout: "" }],
  ["leaves a child behind", { exitCode: 0, stdout: expect.stringContaining("apptId") }],
  ["splits its output at odd bytes", { exitCode: 0, stderr: expect.stringContaining("Théo Bélanger") }],
  ["writes broken lines", { exitCode: 0, stderr: expect.stringMatching(/Still here\n.*Bélanger/s) }],
  ["floods its errors", { exitCode: 0, stderr: expect.stringMatching(/^.{65536}$/s) }],
  ["floods its output", { exitCode: 0, stdout: expect.stringMatching(/cell 99999\n.*apptId/s) }],
])("an engine that %s", async (trouble, result) => {
  expect(await run({ trouble })).toMatchObject(result);
});

test("an engine that closes its pipes is heard out, and may be written to", async () => {
  let writing: NodeJS.Timeout | undefined;
  const onChildSpawned = (child: ChildProcess) => {
    // Writing goes on every 20 ms until the run has answered, so that it doesn't stop when the
    // pipes close.
    writing = setInterval(() => child.stdin?.write("ANSWER yes\n"), 20);
  };
  expect(await run({ trouble: "closes its pipes" }, { onChildSpawned })).toMatchObject({ exitCode: 0, stdout: "" });
  clearInterval(writing);
});

test("an answer reaches the engine on its standard input", async () => {
  let child: ChildProcess | undefined;
  const { stderr } = await run(
    { asks: { question: "Which chair?", options: ["Chair 1", "Chair 2"] } },
    {
      onChildSpawned(spawned) {
        child = spawned;
      },
      // The child is already set here: runEngine calls onChildSpawned in the same turn as the
      // spawn, and output arrives in a later one.
      onStderrLine: (line) => void (line.startsWith("[ask-user] ") && child?.stdin?.write("ANSWER Chair 2\n")),
    },
  );
  expect(stderr).toContain("[thought] The answer is Chair 2.");
});

test("a failed run becomes an incident", async () => {
  await run({ trouble: "crashes at once" }, { watchtower: { task: "booking", pmsId: "opendental", lane: "od_write" } });
  const labels = { task: "booking", pmsId: "opendental", lane: "od_write", errorCode: "unknown" };
  // An array given to toMatchObject must match in length as well, so this means one run row, then
  // one incident, and nothing else.
  expect(journalRows()).toMatchObject([
    { kind: "run", ...labels },
    { kind: "incident", ...labels },
  ]);
});

test("the time limit ends the engine, and no output comes back", async () => {
  let child: ChildProcess | undefined;
  const hanging = run(
    { trouble: "ignores its end" },
    { timeoutMs: 400, onChildSpawned: (spawned) => (child = spawned) },
  );
  await expect(hanging).rejects.toThrow(`The on-screen agent timed out (workflow '${BOOKING.join(" ")}', 400ms)`);
  // The process must really be gone when the rejection arrives, not merely have been told to end.
  expect(child && isAlive(child)).toBe(false);
  expect(journalRows()).toMatchObject([{ timedOut: true }, { kind: "incident", errorCode: "budget_abort" }]);
});

test("a person's stop ends every run, the first reason counts, and no incident is filed", async () => {
  const spawned: ChildProcess[] = [];
  const onChildSpawned = (child: ChildProcess) => {
    // push returns the new length, so this branch runs once both engines are up. The second gets
    // its reason "teach" before the general stop, which would otherwise mark it "user" like the
    // first; the earlier reason has to survive.
    if (spawned.push(child) === 2) {
      noteCancelledChild(child, "teach");
      expect(killAllInflightChildren()).toBe(2);
    }
  };
  const runs = [run({ trouble: "hangs" }, { onChildSpawned }), run({ trouble: "hangs" }, { onChildSpawned })];
  expect((await Promise.all(runs)).map(({ cancelled }) => cancelled)).toEqual(["user", "teach"]);
  expect(journalRows().map(({ kind }) => kind)).toEqual(["run", "run"]);
});

test.each([
  ["in the middle of a click", "[input-flight-start]", 1],
  ["between two clicks", "[input-flight-end]", 0],
])("an engine stopped %s leaves no button pressed", async (_, stopAt, releases) => {
  const releaseHeldInput = vi.fn();
  useDesktop({ ...emptyDesktop, releaseHeldInput });
  // Hearing notes the input flight before it passes the line on, so isActing is current when the
  // callback stops the engine: true after the start line, which calls for one release, and false
  // after the end line, which calls for none. The slow pace leaves time for the stop to land
  // before the next step.
  const stopped = await run(
    { paceMs: 500 },
    { onStderrLine: (line) => void (line === stopAt && killAllInflightChildren()) },
  );
  useDesktop(null);
  expect(stopped.cancelled).toBe("user");
  expect(releaseHeldInput).toHaveBeenCalledTimes(releases);
});

test("a run stopped while it is being prepared never starts", async () => {
  const onChildSpawned = vi.fn();
  const stopped = run({}, { onChildSpawned });
  // The call above has run synchronously up to its first await, the opening of the cloud lane. The
  // run is therefore entered but has no child yet, and runCUAWork sees the cancellation before it
  // would start the engine.
  killAllInflightChildren();
  expect(await stopped).toMatchObject({ exitCode: -1, cancelled: "user", stdout: "" });
  expect(onChildSpawned).not.toHaveBeenCalled();
});

test("a run ended because the PMS window had gone is no cancellation", async () => {
  const closed = await run(
    { trouble: "hangs" },
    { onChildSpawned: (child) => child.kill("SIGKILL"), watchdogKilled: () => true },
  );
  expect(closed.cancelled).toBeNull();
  expect(journalRows().at(-1)).toMatchObject({ kind: "incident", errorCode: "pms_window_closed" });
});

test("an engine that can't be had says why, and the next run starts clean", async () => {
  const onRunFailureReport = vi.fn();
  beginRepairCommit();
  await expect(run({}, { onRunFailureReport })).rejects.toThrow("Corvane is finishing a repair of its installation.");
  endRepairCommit();
  // The refusal comes before a runtime is looked for, so the report is null and no incident is
  // filed.
  expect(onRunFailureReport.mock.calls).toEqual([[null]]);

  vi.stubEnv("CORVANE_CUA_HOME", "");
  await expect(run()).rejects.toThrow("The on-screen agent is not available: no engine was found");
  // One row covers both failures above: the refusal left none, and a missing engine files its
  // incident before a journal has been opened, hence no run row.
  expect(journalRows()).toMatchObject([{ kind: "incident", errorCode: "cua_unavailable" }]);

  vi.stubEnv("CORVANE_CUA_HOME", home);
  // Node's spawn throws at once for an argument with a null byte. The interpreter that doesn't
  // exist, further down, fails the other way, through the child's error event.
  await expect(run({}, {}, ["book-appointment", "\0"])).rejects.toThrow("not available: failed to spawn python: ");
  const python = join(home, ".venv", "Scripts", "python.exe");
  const script = readFileSync(python);
  writeFileSync(python, "#!/nowhere/interpreter\n");
  await expect(run()).rejects.toThrow("not available: child error: spawn ");
  writeFileSync(python, script);
  chmodSync(python, 0o755);
  expect(await run()).toMatchObject({ exitCode: 0 });
});

test("the screen camera counts among the engine's children until it has closed", async () => {
  const camera = spawnCaptureHelperChild();
  expect(runtimeChildCount()).toBe(1);
  killEveryEngineChild();
  // The camera counts until its close event, so without this wait the check after the test could
  // still find it.
  await once(camera, "close");
  beginRepairCommit();
  expect(spawnCaptureHelperChild).toThrow("not available: install repair in progress");
  endRepairCommit();
});

test("those who watch a screen run tell the engine, take their lines, and hear its end once", async () => {
  const seen: string[] = [];
  const kept: string[] = [];
  const end = vi.fn();
  let protectFile = "";
  watchScreenRun.connect((screenRun) => {
    protectFile = screenRun.protectFile;
    return {
      env: { CORVANE_CUA_PROTECT_FILE: screenRun.protectFile, CORVANE_CUA_STREAM_THINKING: "1" },
      takeLine(line) {
        seen.push(line);
        if (line.startsWith("[protect-request]")) writeFileSync(screenRun.protectFile, line);
        // True keeps the protect lines from the caller. The thinking and pointer lines get false
        // here and still don't reach it, since Hearing holds back watch lines by itself.
        return line.startsWith("[protect-");
      },
      end,
    };
  });
  await run({}, { onStderrLine: (line) => kept.push(line), watchtower: { pmsId: "opendental" } });
  // The name is built from the run's labels: pmsId comes from the options, and the task from the
  // first argument because none was given.
  expect(protectFile).toMatch(/corvane_opendental_book-appointment_protect\.json$/);
  expect(seen.join("\n")).toMatch(/\[thinking-delta\].*\[protect-request\].*\[pointer\]/s);
  expect(kept.join("\n")).not.toMatch(/\[(thinking-delta|protect-\w+|pointer)\]/);
  expect(end).toHaveBeenCalledTimes(1);

  // Neither run is watched: probe is among the commands that stay off screen, and the second
  // switches suspendShadowCapture off. So the count of ends stays at one.
  await run({}, {}, ["probe"]);
  await run({}, { suspendShadowCapture: false });
  expect(end).toHaveBeenCalledTimes(1);
  watchScreenRun.connect(() => unwatched);
});
