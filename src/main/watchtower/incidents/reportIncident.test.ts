/*
 * Follows incidents from the report to their two destinations, a journal file in a temporary
 * folder and a mocked broadcast, under a faked clock. The modules keep state between tests: the
 * cached engine version, the incidents told lately and the settings. So the version test must make
 * the first report, and consent is withdrawn only at the very end.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { saveSettings } from "../../base/settings.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { runningEngineVersion } from "./engineVersion.ts";
import { reportWatchtowerIncident } from "./reportIncident.ts";

vi.mock("../../webApp/broadcast.ts", () => ({ broadcast: vi.fn() }));

const folder = mkdtempSync(join(tmpdir(), "incidents-"));
vi.stubEnv("LOCALAPPDATA", folder);
const indexPath = join(folder, "journal-index.jsonl");
const rows = () => readFileSync(indexPath, "utf8").trimEnd().split("\n");

beforeEach(() => {
  vi.useFakeTimers({ now: new Date("2026-12-01T08:00:00.000Z") });
  // Also removes an implementation that throws, which a test may have left behind.
  vi.mocked(broadcast).mockReset();
  rmSync(indexPath, { force: true });
});
afterEach(() => {
  vi.useRealTimers();
});

test("an incident says what is known, within bounds", async () => {
  runningEngineVersion.connect(async () => "0.3.93");
  const input = { source: "tarnel", errorCode: "x".repeat(50), taskId: "", durationMs: 12.5, traceFrames: [] } as const;
  // This report only starts the question for the version, and so goes without one.
  const first = reportWatchtowerIncident(input, { indexPath });
  expect(first).toMatchObject({
    id: expect.stringMatching(/^inc_[0-9a-f]{40}$/),
    ts: "2026-12-01T08:00:00.000Z",
    error_code: "x".repeat(40),
    duration_ms: 13,
  });
  for (const unknown of ["task_id", "trace_frames", "cua_version"]) expect(first).not.toHaveProperty(unknown);

  // Lets the pending answer arrive without moving the clock.
  await vi.advanceTimersByTimeAsync(0);
  expect(reportWatchtowerIncident({ ...input, durationMs: -5 }, { indexPath })).toMatchObject({
    cua_version: "0.3.93",
    duration_ms: 0,
  });
});

test("the journal has every incident; the web app hears of a repeated one once a minute, and of none without consent", () => {
  const crash = { source: "tarnel", errorCode: "crash_main", lane: "crash", exceptionClass: "TypeError" } as const;
  reportWatchtowerIncident(crash, { indexPath });
  vi.advanceTimersByTime(1000);
  // Id and time differ from the first report, but neither is part of the comparison, so this is a
  // repeat.
  reportWatchtowerIncident(crash, { indexPath });
  reportWatchtowerIncident({ ...crash, exceptionClass: "RangeError" }, { indexPath });
  expect(broadcast).toHaveBeenCalledTimes(2);
  // The clock is now 61 seconds past the first report, so the same crash is told again.
  vi.advanceTimersByTime(60_000);
  vi.mocked(broadcast).mockImplementation(() => {
    throw new Error("no window");
  });
  reportWatchtowerIncident(crash, { indexPath });
  expect(broadcast).toHaveBeenCalledTimes(3);

  saveSettings({ watchtower: { telemetry: false } });
  // A new exception class, so that the silence can come from the missing consent and not from
  // repetition.
  reportWatchtowerIncident({ ...crash, exceptionClass: "SyntaxError" }, { indexPath });
  expect(broadcast).toHaveBeenCalledTimes(3);
  // All five reports are there, also the repeated one, the one whose broadcast threw and the one
  // without consent.
  expect(rows()).toHaveLength(5);
});
