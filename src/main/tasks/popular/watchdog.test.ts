import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { afterEach, expect, it, vi } from "vitest";
import { probeNativeWindowPresentStrict } from "../../engine/handOff/presence.ts";
import { killProcessTree } from "../../platform/processes.ts";
import { runWindowWatchdog } from "./watchdog.ts";

vi.mock("../../engine/handOff/presence.ts");
vi.mock("../../platform/processes.ts", async (original) => ({
  ...(await original<object>()),
  killProcessTree: vi.fn(),
}));

afterEach(() => {
  vi.useRealTimers();
  vi.resetAllMocks();
});

it.each([
  ["gone gone gone", true],
  ["gone gone there gone gone", false],
  ["gone gone paused gone gone", false],
  ["gone gone unreadable gone gone", false],
  // The engine has finished its work, and its last words are still on their way.
  ["gone gone exited", false],
])("after the looks %s it has ended the run: %s", async (looks, ended) => {
  vi.useFakeTimers();
  const engine = Object.assign(new EventEmitter(), { pid: 1, exitCode: null as number | null, signalCode: null });
  const onVanished = vi.fn();
  let look = "";
  vi.mocked(probeNativeWindowPresentStrict).mockImplementation(async () => {
    if (look === "unreadable") throw new Error("windows can't be seen here");
    if (look === "exited") engine.exitCode = 0;
    return look === "there";
  });
  const spec = { kind: "native" as const, exeNamesWithoutExt: ["Pms"], titlePattern: "Pms" };
  runWindowWatchdog(spec, engine as ChildProcess, { paused: () => look === "paused", onAbsentRead() {}, onVanished });
  for (look of looks.split(" ")) await vi.advanceTimersByTimeAsync(6000);
  expect([onVanished.mock.calls.length, vi.mocked(killProcessTree).mock.calls.length]).toEqual(ended ? [1, 1] : [0, 0]);
});
