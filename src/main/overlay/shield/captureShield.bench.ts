import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { test, vi } from "vitest";
import { atMostTimes, inTurns } from "../../../../test/cost/limits.ts";
import { useOwnWindows, usePracticeDesktop } from "../../../../test/support/ownWindows.ts";
import { writeForNow } from "../../base/files/wholeFile.ts";
import { openAutomationOverlay } from "../openAutomationOverlay.ts";
import { openAgentLane } from "../trace/agentLane.ts";
import { noteOverlayPainted } from "../window/reveal.ts";
import { SHIELD_COMPOSE_SETTLE_MS } from "./captureShield.ts";

useOwnWindows();
const stage = usePracticeDesktop();

test("the engine waits for its acknowledgement at most 1.5 times as long as for a bare timer and write", async () => {
  vi.useRealTimers();
  const protectFile = join(stage.home, "protect.json");
  noteOverlayPainted(openAutomationOverlay().window.webContents);
  const lane = openAgentLane({ protectFile, journal: () => {} });

  async function untilOnDisk(ask: () => void): Promise<number> {
    rmSync(protectFile, { force: true });
    const start = performance.now();
    ask();
    while (!existsSync(protectFile)) await sleep(1);
    return performance.now() - start;
  }

  let looks = 0;
  async function shielded(): Promise<number> {
    looks += 1;
    const ms = await untilOnDisk(() => lane.takeLine(`[protect-request] {"nonce":"look-${looks}"}`));
    lane.takeLine("[protect-release] ");
    return ms;
  }
  const write = () => writeForNow(protectFile, "x".repeat(300));
  const times = await inTurns(31, shielded, () => untilOnDisk(() => setTimeout(write, SHIELD_COMPOSE_SETTLE_MS)));
  lane.end();
  atMostTimes("the shield's acknowledgement / bare timer and write", times, "ms", 1.5);
});
