import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test, vi } from "vitest";
import { testEngine } from "../../../../dev/practice/engine/testEngine.ts";
import { wish } from "../../../../dev/practice/engine/wishes.ts";
import { atMost, atMostTimes, inTurns, timed } from "../../../../test/cost/limits.ts";
import { resolveCUAPython } from "../process/runtime.ts";
import { type CuaRunOptions, runCUACommand } from "./command.ts";

vi.mock("electron", () => ({
  app: { isPackaged: false, getAppPath: () => "/nowhere/tarnel" },
  BrowserWindow: { getAllWindows: () => [] },
}));

const LINES = 500_000;
wish(testEngine(), { trouble: "floods its errors", lines: LINES });

async function throughTheDriver(options: CuaRunOptions = {}): Promise<void> {
  let lines = 0;
  await runCUACommand(["probe"], { ...options, onStderrLine: () => (lines += 1) });
  expect(lines).toBe(LINES);
}

async function throughABareReader(): Promise<void> {
  let lines = 0;
  const child = spawn(resolveCUAPython(), ["-m", "corvane_cua.cli", "probe"], { stdio: ["ignore", "ignore", "pipe"] });
  createInterface(child.stderr).on("line", () => {
    lines += 1;
  });
  await once(child, "close");
  expect(lines).toBe(LINES);
}

test("half a million lines of an engine cost at most twice a bare line reader", async () => {
  const times = await inTurns(7, timed(throughTheDriver), timed(throughABareReader));
  atMostTimes("an engine's lines / bare reader", times, "ms", 2);
}, 120_000);

test("what was read is not kept", async () => {
  setFlagsFromString("--expose-gc");
  const collect: () => void = runInNewContext("gc");
  const heapNow = () => {
    collect();
    return process.memoryUsage().heapUsed;
  };
  const before = heapNow();
  let grownBy = 0;
  await throughTheDriver({
    onBeforeJournalFinish: () => {
      grownBy = heapNow() - before;
    },
  });
  atMost(`MB more on the heap after ${LINES} lines`, grownBy / 1e6, 2);
}, 60_000);
