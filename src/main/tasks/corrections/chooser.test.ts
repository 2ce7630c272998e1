import { beforeEach, describe, expect, it, vi } from "vitest";
import type { DemoStartResult } from "../../../shared/channels/clinic/learning.ts";
import type { CorrectionContext } from "../../../shared/runs/failure.ts";
import { nextOverlayGeneration } from "../../overlay/current.ts";
import { correctionLadderOwnsOverlay } from "../../overlay/waits/corrections.ts";
import { isTrialComposeArmed } from "../../preferences/trials.ts";
import { lastFailedJobContext } from "../../watchtower/notices/noticeMemory.ts";
import { resolveAdapterIdForPms, startDemo } from "../ports.ts";
import {
  armCorrectionForRunEnd,
  canOfferFix,
  clearFailedRunCorrection,
  type FailedRunCorrection,
  letPersonCorrect,
  offerFixOnOverlay,
  openArmedCorrection,
  peekFailedRunCorrection,
  registerFailedRunCorrection,
} from "./chooser.ts";
import { answer, finishedNote, painted, useTestClinic } from "./testOverlay.ts";

vi.mock("../../webApp/broadcast.ts", () => ({ broadcast: vi.fn() }));
vi.mock("../../watchtower/notices/noticeMemory.ts", () => ({ lastFailedJobContext: vi.fn() }));
useTestClinic();

const recorder = vi.fn<(request: unknown) => Promise<DemoStartResult>>();
const atStep4 = { runId: "run_1", taskId: "write-note", pmsId: "opendental", step: 4, code: "user_reported" };

function fail(differs: Partial<FailedRunCorrection> = {}): FailedRunCorrection {
  const run = { ...finishedNote(), repaintFailure: vi.fn(), ...differs };
  registerFailedRunCorrection(run);
  return run;
}

beforeEach(() => {
  vi.mocked(lastFailedJobContext).mockReturnValue(null);
  recorder.mockResolvedValue({ ok: true, demoId: "demo-1" });
  startDemo.connect(recorder);
  resolveAdapterIdForPms.connect((pmsId) => (pmsId === "opendental" ? "open-dental-cua" : null));
});

describe("the chooser", () => {
  it("opens by itself for a run that was ended a moment ago, once", async () => {
    armCorrectionForRunEnd(atStep4);
    fail();
    expect(openArmedCorrection(Date.now() + 21_000)).toBe(false);
    expect([openArmedCorrection(), painted]).toEqual([false, []]);
    armCorrectionForRunEnd(atStep4);
    expect(openArmedCorrection(Date.now() + 19_000)).toBe(true);
    await answer(null);
    void offerFixOnOverlay();
    expect(painted).toMatchObject(Array(2).fill({ question: "Note writing stopped at step 4." }));
    fail();
    void offerFixOnOverlay();
    expect(painted.at(-1)).toMatchObject({ question: "Note writing didn't finish." });
  });

  it.each<[string, Partial<CorrectionContext>, object]>([
    ["its own", {}, { repair: { step: 4, code: "user_reported" } }],
    ["another task's", { taskId: "sync-calendar" }, {}],
    ["another practice software's", { pmsId: "dentrix" }, {}],
  ])("is about the run that failed, when the newest notice is %s", async (_, differs, repair) => {
    vi.mocked(lastFailedJobContext).mockReturnValue({ ...atStep4, ...differs });
    const run = fail();
    await Promise.all([offerFixOnOverlay(), answer("Show me how")]);
    const task = { kind: "catalog", taskId: "write-note", displayName: "Note writing" };
    expect(recorder.mock.calls).toEqual([[{ adapterId: "open-dental-cua", task, ...repair }]]);
    expect(run.overlay.destroyIfOwner).toHaveBeenCalled();
  });

  it("forgets a failed run, but not for the id of an earlier one", () => {
    const { runId } = fail();
    clearFailedRunCorrection("an earlier run");
    expect(canOfferFix()).toBe(true);
    clearFailedRunCorrection(runId);
    expect(canOfferFix()).toBe(false);
  });

  it("stays about the run on the overlay when another has failed on a call's card, which can't ask", () => {
    const shown = fail();
    const overlay = { ...shown.overlay, supportsSettle: false };
    letPersonCorrect({ ...shown, runId: "on the call's card", overlay });
    expect(peekFailedRunCorrection()).toBe(shown);
  });

  it("is not offered for a taught workflow, nor on another run's pane", async () => {
    vi.mocked(lastFailedJobContext).mockReturnValue(atStep4);
    fail({ taskId: "run-skill" });
    expect([canOfferFix(), await offerFixOnOverlay()]).toEqual([false, false]);
    fail();
    expect(canOfferFix()).toBe(true);
    nextOverlayGeneration();
    expect([canOfferFix(), await offerFixOnOverlay(), painted]).toEqual([false, false, []]);
  });

  it.each([
    ["Never mind", () => answer(null), 1],
    ["a minute without an answer", () => vi.advanceTimersByTimeAsync(60_000), 1],
    ["the next run, but for its overlay", nextOverlayGeneration, 0],
  ])("gives the failure pane back after %s", async (_, happens, repaints) => {
    const run = fail();
    await Promise.all([offerFixOnOverlay(), happens()]);
    expect(run.repaintFailure).toHaveBeenCalledTimes(repaints);
  });

  it("has a rule that is written out in the web app saved on trial, and closes", async () => {
    const run = fail();
    await Promise.all([offerFixOnOverlay(), answer("Tell me", "Something else")]);
    expect(isTrialComposeArmed("opendental", "write_note")).toBe(true);
    expect(run.overlay.destroyIfOwner).toHaveBeenCalled();
  });

  it.each([
    [["Show me how"], true],
    [["Tell me", "Show me how"], false],
  ])(
    "leaves a recorder's refusal on screen (%j), and holds the overlay only while it starts",
    async (choices, holds) => {
      const start = Promise.withResolvers<DemoStartResult>();
      recorder.mockReturnValue(start.promise);
      const run = fail();
      const offered = offerFixOnOverlay();
      await answer(...choices);
      expect(painted.at(-1)).toMatchObject({ teach: { title: "Getting ready to watch" } });
      expect(correctionLadderOwnsOverlay()).toBe(holds);
      start.resolve({ ok: false, error: "consent_required", consentRequired: true });
      await offered;
      expect(painted.at(-1)).toMatchObject({
        kind: "error",
        detail: expect.stringContaining("teaching is switched off"),
      });
      expect(correctionLadderOwnsOverlay()).toBe(false);
      expect(run.overlay.destroyIfOwner).not.toHaveBeenCalled();
    },
  );

  it("doesn't advise to run the job again when the recorder only can't start just now", async () => {
    recorder.mockResolvedValue({ ok: false, error: "a visit is being recorded", badMoment: true });
    fail();
    await Promise.all([offerFixOnOverlay(), answer("Show me how")]);
    expect(painted.at(-1)).toMatchObject({
      detail: "I couldn't start recording — a visit is being recorded. Open Corvane to show me the job later.",
    });
  });

  it.each([
    [["Show me how"], true],
    [["Tell me", "Show me how"], true],
    [["Show me how"], false],
  ])("starts no recorder where the practice software can't be worked (%j, reported: %s)", async (choices, reported) => {
    fail({ pmsId: "tracker", reported });
    await Promise.all([offerFixOnOverlay(), answer(...choices)]);
    const detail = expect.stringMatching(reported ? /used\. I've flagged it for the Corvane team\.$/ : /used\.$/);
    expect(painted.at(-1)).toMatchObject({ headline: "I can't record this here", detail });
    expect(recorder).not.toHaveBeenCalled();
  });
});
