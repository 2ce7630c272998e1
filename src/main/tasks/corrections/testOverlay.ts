// For tests: the overlay's real waits without its window, and a clinic of its own to save rules for.
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, vi } from "vitest";
import type { OverlayState } from "../../../shared/chrome/overlayState.ts";
import { currentOverlayGeneration, nextOverlayGeneration } from "../../overlay/current.ts";
import type { OverlayHandle } from "../../overlay/ownerHandle.ts";
import { presses } from "../../overlay/waits/presses.ts";
import { awaitSettleVerdict } from "../../overlay/waits/settle.ts";
import { adoptClinic } from "../../preferences/fromWebApp.ts";
import type { FinishedJob } from "./finishedJob.ts";

export const painted: OverlayState[] = [];

/** The clock then moves only when the test moves it. */
export function useTestClinic(): void {
  beforeEach(() => {
    const home = mkdtempSync(join(tmpdir(), "corrections-"));
    vi.stubEnv("CORVANE_CUA_HOME", home).stubEnv("LOCALAPPDATA", home);
    vi.useFakeTimers().clearAllMocks();
    adoptClinic("clinic-1");
    painted.length = 0;
  });
  afterEach(() => {
    nextOverlayGeneration();
    vi.useRealTimers().unstubAllEnvs();
  });
}

/** A run that has just written a note, and owns the overlay. */
export function finishedNote(): FinishedJob {
  const generation = nextOverlayGeneration();
  const overlay: Partial<OverlayHandle> = {
    window: { isDestroyed: () => false } as OverlayHandle["window"],
    isOwner: () => generation === currentOverlayGeneration(),
    setState: (state) => painted.push(state),
    waitForSettleVerdict: (maxHoldMs, options) => awaitSettleVerdict({ maxHoldMs, generation, ...options }).promise,
    destroyIfOwner: vi.fn(),
  };
  return {
    overlay: overlay as OverlayHandle,
    runId: "job-1",
    pmsId: "opendental",
    taskId: "write-note",
    plannerTaskId: "write_note",
    displayName: "Open Dental",
    receiptId: null,
    observed: [{ key: "note_type", options: ["Financial", "Recall"], chosen: "Financial" }],
  };
}

/** Presses the options that begin with these words, one question after the other; null is the cancel button. */
export async function answer(...choices: (string | null)[]): Promise<void> {
  for (const choice of choices) {
    await vi.advanceTimersByTimeAsync(0);
    const asked = painted.at(-1);
    if (asked?.kind !== "question") throw new Error(`No question is up for "${choice}".`);
    if (choice === null) presses.emit("cancel");
    else presses.emit("answer", asked.options?.find((option) => option.startsWith(choice)) ?? choice);
  }
  await vi.advanceTimersByTimeAsync(0);
}
