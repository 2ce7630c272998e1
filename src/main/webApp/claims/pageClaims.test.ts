/*
 * Checks how long the claims of recording and busy pages hold, passing explicit times instead of
 * faking a clock. Claims live in module-level maps that outlast a test, so the busy tests use
 * separate page numbers and start times far enough apart for earlier claims to have gone stale.
 */
import { describe, expect, it } from "vitest";
import { isPageBusy, setPageBusy } from "./busyClaims.ts";
import { isRendererRecording, micClaimLastHeldAt, setRendererRecording } from "./recordingClaims.ts";

const MINUTE = 60_000;

describe("a page that records", () => {
  it("holds the microphone while it says so, and for two minutes after the last word", () => {
    setRendererRecording(true, 1, 0);
    expect(isRendererRecording(119_999)).toBe(true);
    expect(isRendererRecording(120_000)).toBe(false);
    // The expired claim counts as held up to its last renewal at 0, not up to the moment its end
    // was noticed. An explicit stop within the two minutes counts up to the stop itself.
    expect(micClaimLastHeldAt(130_000)).toBe(0);
    setRendererRecording(true, 1, 200_000);
    setRendererRecording(false, 1, 210_000);
    expect(micClaimLastHeldAt(300_000)).toBe(210_000);
  });
});

let page = 0;

/** For how many minutes a page that renews its claim every half minute counts as busy; `reasons` names them by minute. */
function busyMinutes(reasons: (minute: number) => unknown[]): number {
  page += 1;
  // Pages start 1000 minutes apart, because isPageBusy looks at all claims and a fresh one of an
  // earlier page would answer for this one.
  const start = page * 1000 * MINUTE;
  for (let ms = 0; ms < 180 * MINUTE; ms += 30_000) {
    setPageBusy(true, page, start + ms, reasons(ms / MINUTE));
    if (!isPageBusy(start + ms)) return ms / MINUTE;
  }
  return Number.POSITIVE_INFINITY;
}

describe("a page that is busy", () => {
  it.each([
    ["with one short reason", () => ["saving"], 12],
    ["with short reasons that take turns", (minute: number) => [`step-${Math.floor(minute / 10)}`], 60],
    ["with the end of a visit", () => ["ending"], 120],
    ["with the end of a visit that began later", (minute: number) => (minute < 10 ? ["saving"] : ["ending"]), 120],
    ["for reasons that make no sense", () => [7, "x".repeat(41)], 12],
  ])("%s", (_, reasons, minutes) => {
    // Reasons that change every 10 minutes never reach their own 12 minute cap, so the spell's 60
    // ends them. An ending begun at minute 10 could count to 130, but the spell began at 0 and
    // stops at 120.
    expect(busyMinutes(reasons)).toBe(minutes);
  });

  it("continues the same spell when it stops for a minute, and begins a new one after a real pause", () => {
    const start = 9_000_000 * MINUTE;
    // A new reason each minute keeps the cap on single reasons out of play.
    const busyFrom = (minute: number) => setPageBusy(true, 9, start + minute * MINUTE, [`since-${minute}`]);
    for (let minute = 0; minute < 59; minute += 1) busyFrom(minute);
    setPageBusy(false, 9, start + 59 * MINUTE);
    // The pause from 59 to 60 is shorter than the 90 second gap, so the spell still dates from 0
    // and has reached its cap. From 60.5 to 63 is long enough for a new one.
    expect(busyFrom(60)).toBe(false);
    setPageBusy(false, 9, start + 60.5 * MINUTE);
    expect(busyFrom(63)).toBe(true);
  });
});
