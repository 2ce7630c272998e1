import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import { serialize } from "node:v8";
import { expect, test, vi } from "vitest";
import { testOperator } from "../../../dev/operator/testOperator.ts";
import { atMostTimes, median } from "../../../test/cost/limits.ts";
import { freshHome } from "../../../test/support/freshHome.ts";
import { JOURNAL_INDEX_MAX_BYTES, watchtowerRoot } from "../watchtower/journal/journalIndex.ts";
import { handleWatchtowerCommand } from "./command.ts";

vi.mock("../webApp/origin.ts", async (original) => ({ ...(await original()), isWebAppUrl: () => true }));
vi.mock("../webApp/windows.ts", async (original) => ({ ...(await original()), liveWindows: () => [webApp] }));

const no = () => false;
/** Sending costs what it costs Electron: the payload is serialised on this thread. */
const webApp = {
  isDestroyed: no,
  webContents: {
    isLoadingMainFrame: no,
    isCrashed: no,
    getURL: () => "",
    send: (_: string, sent: object) => serialize(sent),
  },
};

freshHome();
testOperator();

function fullIndex(): string {
  const lines = [];
  for (let n = 0, size = 0; size < JOURNAL_INDEX_MAX_BYTES; n += 1) {
    const ts = new Date(Date.now() - n * 1000).toISOString();
    const run = { runId: `run_${n}`, task: "sync-calendar", pmsId: "opendental", exitCode: 0, durationMs: n };
    const line = `${JSON.stringify({ kind: "run", ts, ...run })}\n`;
    lines.push(line);
    size += line.length;
  }
  return lines.join("");
}

test("collecting two full journals holds the program up for at most a quarter of a bare parse", async () => {
  mkdirSync(watchtowerRoot(), { recursive: true });
  const files = ["journal-index.1.jsonl", "journal-index.jsonl"].map((name) => join(watchtowerRoot(), name));
  for (const file of files) writeFileSync(file, fullIndex());
  const text = files.map((file) => readFileSync(file, "utf8")).join("");
  const parses = [];
  const pauses = [];
  for (let round = 0; round < 7; round += 1) {
    const start = performance.now();
    const { length: rows } = text.split("\n").flatMap((line) => (line ? JSON.parse(line) : []));
    parses.push(performance.now() - start);

    const delays = monitorEventLoopDelay({ resolution: 1 });
    delays.enable();
    await pause(5);
    const answer = await handleWatchtowerCommand({
      commandId: "c",
      verb: "collect_journal",
      args: {},
      expiresAt: null,
    });
    await pause(5);
    delays.disable();
    pauses.push(delays.max / 1e6);
    expect(answer.result).toMatchObject({ rows, chunks: 4 });
  }
  atMostTimes("collect_journal's longest pause / bare parse", [median(pauses), median(parses)], "ms", 0.25);
}, 180_000);
