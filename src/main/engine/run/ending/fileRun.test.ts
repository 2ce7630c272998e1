import { readFileSync } from "node:fs";
import { beforeEach, expect, test, vi } from "vitest";
import { testOperator } from "../../../../../dev/operator/testOperator.ts";
import { testEngine } from "../../../../../dev/practice/engine/testEngine.ts";
import { type EngineWishes, wish } from "../../../../../dev/practice/engine/wishes.ts";
import { PATIENCE_MS } from "../../../../../test/patience.ts";
import { chartsTempDir } from "../../../base/files/folders.ts";
import { saveSettings } from "../../../base/settings.ts";
import { findBundleForRun, namesIn } from "../../../watchtower/bundles/bundleFiles.ts";
import { stagingRootDir } from "../../../watchtower/journal/staging.ts";
import { reportCuaRunFailure } from "../../../watchtower/notices/reportRunFailure.ts";
import { broadcast } from "../../../webApp/broadcast.ts";
import { inflightChildCount } from "../../process/children.ts";
import { runCUACommand } from "../command.ts";

vi.mock("electron", () => ({
  app: { isPackaged: false, getAppPath: () => "/nowhere/tarnel" },
  BrowserWindow: { getAllWindows: () => [] },
}));
vi.mock("../../../webApp/broadcast.ts");
vi.mock("../../../watchtower/bundles/handOver.ts", async (original) => ({
  ...(await original<object>()),
  hasWebRendererUploadTarget: () => true,
}));
vi.mock("../../../watchtower/notices/reportRunFailure.ts", { spy: true });

const home = testEngine();
const opened = testOperator();
const WALK = ["import-todays-charts", "--pms", "opendental", "--pms-version", "24", "--output"];
const fails = { reason: "stuck" };
const onRunFailureReport = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  saveSettings({ watchtower: {} });
});

/** Answers the run's id. */
async function run(wishes: EngineWishes, args = [...WALK, `${chartsTempDir()}/charts.jsonl`]): Promise<string> {
  let runId = "";
  wish(home, { paceMs: 1, patientsFirst: 0, ...wishes });
  await runCUACommand(args, { onRunFailureReport, onJournalRunId: (id) => (runId = id) });
  return runId;
}

const filed = () => vi.waitFor(() => expect(onRunFailureReport).toHaveBeenCalledOnce(), PATIENCE_MS);
const folderGone = () => vi.waitFor(() => expect(namesIn(stagingRootDir())).toEqual([]), PATIENCE_MS);

test("a run that went well is sealed only when it left evidence, and nothing is sent", async () => {
  const [withEvidence, without] = [await run({}), await run({}, ["probe"])];
  expect(onRunFailureReport.mock.calls).toEqual([[null], [null]]);
  await folderGone();
  expect(opened(readFileSync(findBundleForRun(withEvidence) ?? ""))["steps/1.txt"]).toContain("Open the schedule");
  expect(findBundleForRun(without)).toBeNull();
  expect(broadcast).not.toHaveBeenCalled();
});

test("a failed run is answered and over before it is filed", async () => {
  const runId = await run({ fails });
  expect([inflightChildCount(), onRunFailureReport.mock.calls, vi.mocked(broadcast).mock.calls]).toEqual([0, [], []]);
  await filed();
  expect(onRunFailureReport.mock.calls).toMatchObject([[{ teachable: false, reported: true }]]);
  expect(vi.mocked(broadcast).mock.calls.map(([, payload]) => payload)).toMatchObject([
    { run_id: runId, bundle_id: expect.stringMatching(`^local__${runId}__\\d+.cvwt$`) },
    { runId, taskId: "import-todays-charts", pmsId: "unknown" },
  ]);
  expect(namesIn(stagingRootDir())).toEqual([]);
});

test.each<[string, EngineWishes, object | null]>([
  ["a failure, though its process ends well", { fails, exitCode: 0 }, { reported: true }],
  ["a saved note, and then stumbles on its way out", { exitCode: 1 }, null],
])("an engine that tells of %s, is believed", async (_, wishes, report) => {
  await run(wishes);
  await filed();
  expect(onRunFailureReport.mock.calls).toMatchObject([[report]]);
});

const receipt = { failure: { code: "skill_absent", step: 1000 }, lane: { mode: "explore" } };

test.each<[string, EngineWishes, string[] | undefined, object]>([
  [
    "result and its last line go first",
    { addsToResult: { failure: { code: "pms_dialog", step: 3 }, receipt }, says: '[lane] {"mode":"verify_replay"}' },
    undefined,
    { refusalCode: null, failure: { code: "pms_dialog", step: 3 }, lane: { mode: "verify_replay" } },
  ],
  [
    "receipt stands in for both",
    { addsToResult: { success: false, receipt } },
    ["probe"],
    {
      refusalCode: "skill_absent",
      failure: { step: null },
      lane: { mode: "explore" },
      detail: "probe failed: unknown (exit code 1)",
    },
  ],
  [
    "refusal for want of a skill is enough",
    { addsToResult: { success: false, refusal_code: "skill_absent" } },
    undefined,
    { refusalCode: "skill_absent", failure: null },
  ],
])("the engine's %s", async (_, wishes, args, reported) => {
  await run({ fails, ...wishes }, args);
  await filed();
  expect(vi.mocked(reportCuaRunFailure).mock.lastCall?.[0]).toMatchObject(reported);
});

test("with recordings off a failure is told, and nothing of it is kept", async () => {
  saveSettings({ watchtower: { diagnosticRecordings: false } });
  const runId = await run({ fails });
  await filed();
  expect(onRunFailureReport.mock.calls).toMatchObject([[{ reported: true }]]);
  expect(findBundleForRun(runId)).toBeNull();
});

test("an engine that can't be found files its incident and no notice", async () => {
  vi.stubEnv("CORVANE_CUA_HOME", "");
  await expect(run({})).rejects.toThrow("no engine was found");
  expect(onRunFailureReport.mock.calls).toEqual([[null]]);
  expect(vi.mocked(broadcast).mock.calls).toMatchObject([[{}, { error_code: "cua_unavailable" }]]);
});
