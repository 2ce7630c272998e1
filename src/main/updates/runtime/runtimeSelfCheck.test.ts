import { app } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { freshHome } from "../../../../test/support/freshHome.ts";
import type { ProbeVerdict } from "./probeVerdict.ts";

const world = vi.hoisted(() => ({ verdicts: [] as string[], started: [] as unknown[] }));

vi.mock("./probe.ts", () => ({ probeRuntime: async () => world.verdicts.shift() }));
vi.mock("../repair/runtimeRepairHost.ts", async (original) => ({
  ...(await original<object>()),
  startRuntimeRepair: async (request: unknown) => world.started.push(request) && { summary: "started" },
}));

freshHome();
beforeEach(() => void Object.assign(app, { isPackaged: true }));
afterEach(() => vi.useRealTimers());

async function newProcess(verdicts: ProbeVerdict[]) {
  Object.assign(world, { verdicts, started: [] });
  vi.resetModules();
  const selfCheck = await import("./runtimeSelfCheck.ts");
  vi.useFakeTimers();
  return selfCheck;
}

test.each<[ProbeVerdict[], boolean, string[]]>([
  [["fail", "ok", "ok"], true, []],
  [["blocked", "fail", "fail", "timeout"], false, []],
  [["fail", "fail"], false, ["self_check"]],
  [["ok", "fail", "fail"], true, ["import_error"]],
])(
  "probes %j at the start and after a run's import error: healthy %s, repairs %j",
  async (verdicts, healthy, repairs) => {
    const { initRuntimeSelfCheck, noteEngineImportError, runtimeIsHealthy } = await newProcess([...verdicts]);
    initRuntimeSelfCheck();
    for (const name of ["numpy", "corvane_cua", "corvane_cua"]) noteEngineImportError(`No module named '${name}'`);
    await vi.runAllTimersAsync();
    expect(await runtimeIsHealthy()).toBe(healthy);
    expect(world).toEqual({ verdicts: [], started: repairs.map((trigger) => ({ trigger })) });
  },
);

test("a remote command repairs only what is damaged, unless forced, and counts once", async () => {
  const { requestRemoteRepair } = await newProcess(["ok", "fail"]);
  const summaries = [];
  for (const [commandId, force] of [
    ["a", false],
    ["a", true],
    ["b", false],
    ["c", true],
  ] as const) {
    summaries.push((await requestRemoteRepair({ commandId, force })).summary);
  }
  expect(summaries).toEqual([
    "declined: not_damaged (probe ok; send force:true to reinstall anyway)",
    "declined: command_replayed",
    "started",
    "started",
  ]);
});
