import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { useOwnWindows, usePracticeDesktop } from "../../../../test/support/ownWindows.ts";
import { writeWhole } from "../../base/files/wholeFile.ts";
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

  const [bare, shielded]: [number[], number[]] = [[], []];
  const write = () => writeWhole(protectFile, "x".repeat(300));
  for (let look = 0; look < 31; look += 1) {
    bare.push(await untilOnDisk(() => setTimeout(write, SHIELD_COMPOSE_SETTLE_MS)));
    shielded.push(await untilOnDisk(() => lane.takeLine(`[protect-request] {"nonce":"look-${look}"}`)));
    lane.takeLine("[protect-release] ");
  }
  lane.end();
  const median = (times: number[]) => times.toSorted((a, b) => a - b)[15] ?? 0;
  console.log(`acknowledged in ${median(shielded).toFixed(1)} ms; bare: ${median(bare).toFixed(1)} ms`);
  expect(median(shielded) / median(bare)).toBeLessThanOrEqual(1.5);
});
