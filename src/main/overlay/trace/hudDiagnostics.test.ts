/*
 * Checks the limits of the diagnostics counters in one pass, since the counts are module state
 * that adds up over calls.
 */
import { expect, test } from "vitest";
import { getHudDiagnostics, noteHudBlankFrames, noteHudLiveSession } from "./hudDiagnostics.ts";

test("twelve reasons are counted by name, and no amount or reader can spoil the counts", () => {
  noteHudLiveSession(5, null);
  // Thirteen names for twelve places: "reason-13" falls to "other", where "No Slug" joins it and
  // makes two.
  for (let n = 1; n <= 13; n += 1) noteHudLiveSession(1, n === 2 ? "constructor" : `reason-${n}`, 2);
  for (const reason of ["reason-1", "No Slug"]) noteHudLiveSession(Number.NaN, reason);
  for (const n of [2.9, -1, 5_000_000]) noteHudBlankFrames("grab", n);
  getHudDiagnostics().live.fallbacks.other = 99;
  const { live, blank } = getHudDiagnostics();
  expect(live).toMatchObject({
    sessions: 16,
    sent: 18,
    mismatch: 26,
    fallbacks: { "reason-1": 2, constructor: 1, other: 2 },
  });
  expect(blank.grab).toBe(1_000_002);
});
