/*
 * Checks the island's whole line for the different kinds of state, as a table of states and the
 * text each should give. The time is passed in and fixed, so countdowns and running clocks come
 * out the same on every run.
 */
import { expect, test } from "vitest";
import type { OverlayState } from "../../../shared/chrome/overlayState.ts";
import { islandLine } from "./islandLine.ts";

const now = 1_000_000;

function said(state: OverlayState): string | undefined {
  // The table leaves out chrome and glass, which a painted state also carries.
  const line = islandLine({ ...state, chrome: "agent", glass: "blur" }, now);
  // Words and clock are joined as they stand, since the clock brings its own separator. A missing
  // button leaves no trailing bar.
  return line ? [line.words + (line.clock ?? ""), line.button].filter(Boolean).join(" | ") : undefined;
}

// The recording that still runs shows the sum: 3,600,000 ms recorded plus 123,000 ms since it
// resumed make 3,723 seconds, or 1:02:03.
test.each<[OverlayState, string | undefined]>([
  [{ kind: "running", steps: [], escToStop: true }, "Corvane is working with your PMS | Esc to cancel"],
  [
    { kind: "running", steps: [], pausedAtMs: now - 1000 },
    "Paused while you use the computer · continuing in 2s | Cancel",
  ],
  [{ kind: "running", steps: [], pausedAtMs: now - 9000 }, "Paused while you use the computer | Cancel"],
  [{ kind: "settle", headline: "Done", detail: "" }, "Corvane needs your decision"],
  [{ kind: "question", islandText: " … " }, "Corvane needs your decision"],
  [{ kind: "question", islandText: "Checking…", islandShimmer: true }, "Checking…"],
  [{ kind: "question", islandText: "Checking…" }, "Checking"],
  [
    {
      kind: "question",
      islandText: "Appointment detected",
      islandCountdown: " Auto-starting in ",
      countdownUntilMs: now + 30_000,
    },
    "Appointment detected · Auto-starting in 0:30",
  ],
  [{ kind: "recording", patientName: "Test Patient", recordedMs: 65_000 }, "Test Patient · 1:05 | End"],
  [{ kind: "recording", recordedMs: 3_600_000, runningSinceMs: now - 123_000 }, "Transcribing · 1:02:03 | End"],
  [{ kind: "recording", micIssue: "noise" }, "Check mic input · Only noise is coming in | End"],
  [{ kind: "error" }, undefined],
  [{ kind: "success" }, undefined],
])("%j", (state, words) => {
  expect(said(state)).toBe(words);
});
