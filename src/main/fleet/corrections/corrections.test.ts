import { beforeEach, expect, it, vi } from "vitest";
import { putSkill } from "../../../../dev/practice/engine/home.ts";
import { PATIENCE_MS } from "../../../../test/patience.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { isLiveCallOverlayActive } from "../../overlay/side/liveCall.ts";
import { noteChecked, noteDemoSaved, noteSaved, readEntry } from "../../preferences/ledgers/adjustments.ts";
import { followCorrection } from "../../preferences/standDown.ts";
import { deletePref, listPrefs, savePref, updatePref } from "../../preferences/store.ts";
import { consumeArmedTrialFor } from "../../preferences/trials.ts";
import { runPopularTaskWithOverlay } from "../../tasks/popular/runPopularTask.ts";
import { runAdjustmentCheck, setAdjustmentState } from "./actions.ts";
import { listAdjustments } from "./list.ts";
import { recheckAgainstBaseline } from "./recheck.ts";

vi.mock("electron", () => ({ app: { isPackaged: false } }));
vi.mock("../../overlay/side/liveCall.ts", { spy: true });
vi.mock("../../tasks/popular/runPopularTask.ts");

const inHome = freshHome();
const clinicId = "maple-street";
const standing = async () => (await listAdjustments()).rows.map((row) => `${row.text}: ${row.state} ${row.inEffect}`);

function rule(text: string, taskId: string, status: "active" | "trial", pmsId = "opendental"): string {
  vi.advanceTimersByTime(1000);
  const saved = savePref({ clinicId, pmsId, taskId, text, source: "typed", status });
  return saved.ok ? saved.pref.pref_id : "";
}

function approved(text: string): string {
  const id = rule(text, "write_note", "active");
  noteSaved(id, "1.0.0");
  noteChecked(id);
  return id;
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"] });
  return () => vi.useRealTimers();
});

it("lists corrections and shown versions, newest first, and nothing else", async () => {
  rule("Plain", "calendar_sync", "active");
  rule("No core job", "print_slip", "trial");
  deletePref({ clinicId, prefId: approved("Deleted") });
  approved("Approved");
  for (const [pms, provenance] of Object.entries({ dentrix: "demo", eaglesoft: "doc-derived" })) {
    putSkill(inHome(), pms, "write_note", { trust: "trusted", provenance });
    vi.advanceTimersByTime(1000);
    noteDemoSaved(`sk:${pms}::write_note`, null);
  }
  putSkill(inHome(), "opendental", "write_note", { trust: "trusted" });
  rule("New", "find_overdue", "trial");
  expect(await standing()).toEqual([
    "New: unchecked false",
    "What you showed me on screen: checked true",
    "Approved: checked true",
  ]);
  expect(setAdjustmentState("sk:dentrix::write_note", "revert")).toEqual({ ok: false, reason: "demo_version" });
});

it("says what runs follow, also where another workstation has decided it", async () => {
  const [theirs, ours, late] = [rule("Approved there", "write_note", "trial"), approved("On trial"), approved("Late")];
  noteSaved(theirs, "1.0.0");
  for (const _twice of [1, 2]) followCorrection(late, false);
  expect(await standing()).toEqual([
    "Late: auto-reverted false",
    "On trial: checked true",
    "Approved there: unchecked false",
  ]);
  for (const [prefId, status] of [
    [theirs, "active"],
    [ours, "trial"],
    [late, "trial"],
  ] as const)
    updatePref({ clinicId, prefId, status });
  expect(await standing()).toEqual([
    "Late: unchecked false",
    "On trial: needs-recheck false",
    "Approved there: checked true",
  ]);
});

it("reverts, reinstates and arms a check, which only a rule on trial gets", async () => {
  const id = approved("Mine");
  expect(runAdjustmentCheck(id)).toEqual({ ok: false, reason: "already_in_use" });
  for (const _twice of [1, 2]) expect(setAdjustmentState(id, "revert")).toEqual({ ok: true, state: "auto-reverted" });
  expect(runAdjustmentCheck(id)).toEqual({ ok: false, reason: "not_checkable" });
  setAdjustmentState(id, "reinstate");
  expect([await standing(), readEntry(id).check_armed_at]).toEqual([["Mine: unchecked false"], null]);
  expect(runAdjustmentCheck(id)).toEqual({ ok: true, taskId: "write-note", jobLabel: "Note writing", armed: true });
  expect(consumeArmedTrialFor("write_note", "opendental")).toBe(id);
  expect(runAdjustmentCheck(rule("Odd", "write_note", "trial", "constructor"))).toMatchObject({ reason: "no_adapter" });
});

it("has a check that is asked for during a call wait for a run that can show a card", () => {
  const prefId = rule("Mine", "find_overdue", "trial");
  vi.mocked(isLiveCallOverlayActive).mockReturnValueOnce(true);
  expect(runAdjustmentCheck(prefId)).toHaveProperty("armed", true);
  expect(consumeArmedTrialFor("find_overdue", "opendental")).toBe(prefId);
});

it.each(["opendental", "dentrix", "eaglesoft", "medesync", "tracker"])(
  "a check in %s carries its trial",
  async (pmsId) => {
    const run = vi.mocked(runPopularTaskWithOverlay).mockReset().mockRejectedValue(new Error("no screen"));
    const trialPrefId = rule("Mine", "find_overdue", "trial", pmsId);
    expect(runAdjustmentCheck(trialPrefId, { humanAtInvoke: true })).not.toHaveProperty("armed");
    await vi.waitUntil(() => run.mock.lastCall, { timeout: PATIENCE_MS });
    expect(run.mock.lastCall?.[0]).toMatchObject({ pmsId, trialPrefId, humanAtInvoke: true, params: { months: "6" } });
  },
);

it("puts checked corrections back on trial for another engine, but none that was switched off", async () => {
  const [inUse, off] = [approved("In use"), approved("Off")];
  setAdjustmentState(off, "revert");
  const dates = () => listPrefs().map(({ updated_at }) => updated_at);
  const saidAt = dates();
  vi.advanceTimersByTime(1000);
  expect([null, "1.0.0", "1.1.0", "1.1.0"].map(recheckAgainstBaseline)).toEqual([[], [], [inUse], []]);
  expect(await standing()).toEqual(["Off: auto-reverted false", "In use: needs-recheck false"]);
  expect(dates(), "so that a word said at another workstation counts as the later one").toEqual(saidAt);
  expect(readEntry(off)).toMatchObject({ state: "checked", baseline: "1.0.0" });
});
