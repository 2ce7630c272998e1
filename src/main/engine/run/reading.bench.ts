import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test, vi } from "vitest";
import { testEngine } from "../../../../dev/practice/engine/testEngine.ts";
import { wish } from "../../../../dev/practice/engine/wishes.ts";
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

test("half a million lines of an engine cost at most twice a bare line reader", async ({ bench }) => {
  const results = await bench.compare(
    bench("through the driver", () => throughTheDriver()),
    bench("through a bare reader", throughABareReader),
    { iterations: 5, time: 0, warmupIterations: 1, warmupTime: 0 },
  );
  const ratio = results.get("through the driver").latency.p50 / results.get("through a bare reader").latency.p50;
  console.log(`driver / bare reader: ${ratio.toFixed(2)}`);
  expect(ratio).toBeLessThan(2);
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
  console.log(`heap after ${LINES} lines: ${(grownBy / 1e6).toFixed(2)} MB more`);
  expect(grownBy).toBeLessThan(2_000_000);
}, 60_000);
