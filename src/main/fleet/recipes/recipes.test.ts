// From a recipe to the practice's engine, a real child, and its override file.
import { lstatSync, mkdirSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { BrowserWindow } from "electron";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { PracticeDesktop } from "../../../../dev/practice/desktop/PracticeDesktop.ts";
import { clinicConfigFile, putOverride, readOverrides } from "../../../../dev/practice/engine/library/clinicConfig.ts";
import { testEngine } from "../../../../dev/practice/engine/testEngine.ts";
import { wish } from "../../../../dev/practice/engine/wishes.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import { walkTodaysCharts } from "../../adapters/screen/walk/chartWalk.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { pause } from "../../base/time/timing.ts";
import {
  clearRuntimeOverrides,
  getRuntimeEnvOverrides,
  setRuntimeEnvOverride,
} from "../../engine/process/overrides.ts";
import { overlay } from "../../overlay/current.ts";
import { isLiveCallOverlayActive } from "../../overlay/side/liveCall.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { enqueueFleetEvent } from "../../watchtower/fleetQueue.ts";
import { takeRole } from "../../webApp/windows.ts";
import { applyRecipe } from "./applyRecipe.ts";
import { clearClinicOverride, getClinicOverride, probeUiaCoverage, setClinicOverride } from "./clinicConfig.ts";
import { takeBackUnfinishedTrial } from "./fixes.ts";
import { type Recipe, validateRecipe } from "./recipe.ts";
import { listShareableRecipes, readRecipe, storeRecipe } from "./store.ts";
import { noteTrial, readTrial } from "./trial.ts";

vi.mock("electron", () => ({
  app: { isPackaged: false, getAppPath: () => "/nowhere/tarnel", getVersion: () => "1.0.0" },
  BrowserWindow: { getAllWindows: () => [] },
}));
// The walk itself, on screen, is in test/learning/fleet.test.ts.
vi.mock("../../adapters/screen/walk/chartWalk.ts");
vi.mock("../../watchtower/fleetQueue.ts");
vi.mock("../../overlay/side/liveCall.ts", { spy: true });
vi.mock("./clinicConfig.ts", { spy: true });

const home = testEngine();
const KNOB = "CORVANE_MOUSE_SPEED_MULT";
const knob = (value: unknown, key = KNOB) => ({ fix: { type: "env_tune", key, value } });
const override = (patch: unknown, pms_id = "opendental") => ({ fix: { type: "profile_override", pms_id, patch } });
const forPms = (pms_id: string) => ({ pms_id, quirk_signature: `${pms_id}::slow` });
const recipe = (fields: object) => ({
  ...{ schema: "recipe/v1", recipe_id: "fix-1.b", failure_code: "slow", ...forPms("opendental"), ...knob("0.5") },
  ...fields,
});
const valid = (fields: object) => (validateRecipe(recipe(fields)) as { recipe: Recipe }).recipe;
const apply = (fields: object) => applyRecipe(JSON.stringify(recipe(fields)));
const outcomes = () => vi.mocked(enqueueFleetEvent).mock.calls.map(([{ code, pms_id }]) => `${code} ${pms_id}`);
const walk = vi.mocked(walkTodaysCharts);
const NOT_IN_FORCE = { applied: false, verified: false, signature_matched: true };
const UNVERIFIED = { applied: true, verified: false, signature_matched: true };

function walksAndRemembers({ partial }: { partial: boolean }): void {
  walk.mockImplementation(async (_, roster) => {
    const now = await Promise.resolve(Date.now());
    roster.remember({
      patients: [],
      appointments: [],
      observedDate: null,
      fetchedAtMs: now,
      patientsAtMs: now,
      partial,
    });
    return [];
  });
}

let overlayIsUp: boolean;
takeRole("overlay", { isDestroyed: () => !overlayIsUp, once() {} } as unknown as BrowserWindow);

function overlayShows(ownerKind: "question" | "error"): void {
  overlayIsUp = true;
  Object.assign(overlay, { ownerKind, paintedAtMs: Date.now() });
}

beforeEach(() => {
  overlayIsUp = false;
  useDesktop(new PracticeDesktop());
  vi.resetAllMocks();
  walk.mockResolvedValue([]);
  clearRuntimeOverrides();
  wish(home, {});
  for (const path of [clinicConfigFile(home), userDataPath("fleet")]) rmSync(path, { force: true, recursive: true });
});

afterEach(() => void vi.useRealTimers());

describe("applying a recipe", () => {
  it.each([
    [{ recipe_id: "../x" }, "recipe_id is malformed"],
    [{ pms_id: { toString: 1 } }, "pms_id is malformed"],
    [knob("x", "PYTHONPATH"), "env_tune key 'PYTHONPATH' is not an allowed knob"],
    [knob("1\nA=b"), "forbidden characters"],
    [override({ schedule_view_name: "A", web_app_url_pattern: ".*" }), "containment field 'web_app_url_pattern'"],
    [override({ exe_names: "cmd" }), "patch has disallowed key 'exe_names'"],
    [override({ perception_mode: "x", title_bar_regex: "(" }), "must be auto|uia-first|vlm-only"],
    [override({ title_bar_regex: "(" }), "does not compile"],
    [{ fix: { type: "script" } }, "unknown fix.type: script"],
    [{ quirk_signature: "opendental:slow" }, "quirk_signature does not match"],
    [forPms("constructor"), "no adapter on this machine for pms 'constructor'"],
    [override({}, "tracker"), "no adapter on this machine for pms 'tracker'"],
    [{ ...override({}), pms_version: "24.3" }, "no local version signal"],
    [{ fix: { type: "skill_ref", task_signature: "a::b", content_sha256: "0".repeat(64) } }, "skill-share path"],
  ])("refuses %j", async (fields, why) => {
    const detail = expect.stringContaining(why);
    expect(await apply(fields)).toEqual({ ...NOT_IN_FORCE, signature_matched: false, detail });
    expect([readOverrides(home), getRuntimeEnvOverrides(), outcomes()]).toEqual([{}, {}, []]);
  });

  it("tries an override on the adapter of its own software, and not from memory", async () => {
    walksAndRemembers({ partial: false });
    await adapterRegistry.get("dentrix-cua").searchPatients("a");
    const fix = override({ schedule_view_name: "Book" }, "dentrix");
    expect(await apply(fix)).toMatchObject({ applied: true, verified: true });
    expect(walk.mock.calls.map(([pms]) => pms.pmsId)).toEqual(["dentrix", "dentrix"]);
    expect(await apply(fix)).toEqual({
      ...NOT_IN_FORCE,
      detail: "profile override already present — nothing to apply",
    });
    expect(outcomes()).toEqual(["fix_applied opendental"]);
  });

  it("takes a fix back with which the agent gave up half-way", async () => {
    walksAndRemembers({ partial: true });
    expect([await apply({}), getRuntimeEnvOverrides()]).toMatchObject([NOT_IN_FORCE, {}]);
    expect(outcomes()).toEqual(["fix_reverted opendental"]);
  });

  it("leaves the person three minutes to read why a run has failed, with nothing set", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "Date"] });
    overlayShows("error");
    const applied = apply({});
    await vi.advanceTimersByTimeAsync(179_999);
    expect([walk.mock.calls, getRuntimeEnvOverrides()]).toEqual([[], {}]);
    await vi.advanceTimersByTimeAsync(1);
    expect(await applied).toMatchObject({ verified: true });
  });

  it.each([
    ["a question", () => overlayShows("question"), "the overlay is active"],
    ["a call", () => vi.mocked(isLiveCallOverlayActive).mockReturnValue(true), "a call is on"],
  ])("isn't tried during %s, and doesn't wait for ever", async (_, begin, why) => {
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    begin();
    const refused = apply({});
    await vi.advanceTimersByTimeAsync(10 * 60_000);
    expect([await refused, walk.mock.calls]).toEqual([{ ...NOT_IN_FORCE, detail: `apply failed: ${why}` }, []]);
  });

  it("starts the engine once for each of two that have to wait, and tries both after the visit", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    const call = vi.mocked(isLiveCallOverlayActive).mockReturnValue(true);
    vi.mocked(getClinicOverride).mockResolvedValue(null);
    vi.mocked(setClinicOverride).mockResolvedValue({ ok: true, detail: "" });
    walk.mockImplementation(async () => {
      overlayShows("question");
      await pause(10 * 60_000);
      overlayIsUp = false;
      return [];
    });
    const both = Promise.all([apply(override({})), apply(override({}, "dentrix"))]);
    await vi.advanceTimersByTimeAsync(8.5 * 60_000);
    expect(getClinicOverride).toHaveBeenCalledTimes(2);
    call.mockReturnValue(false);
    await vi.advanceTimersByTimeAsync(30 * 60_000);
    expect(await both).toMatchObject([{ verified: true }, { verified: true }]);
  });

  it("takes one at a time, so that two that fail leave the knob as it was", async () => {
    setRuntimeEnvOverride(KNOB, "2");
    const tried: unknown[] = [];
    walk.mockImplementation(async () => {
      tried.push(getRuntimeEnvOverrides()[KNOB]);
      throw new Error("spawn ENOENT");
    });
    const [first] = await Promise.all([apply(knob("0.5")), apply(knob("0.7"))]);
    expect(first.detail).toBe(`set ${KNOB} (in-memory override); re-verify could not run (spawn ENOENT) — reverted`);
    expect([tried, getRuntimeEnvOverrides()]).toEqual([["0.5", "0.7"], { [KNOB]: "2" }]);
  });

  it("calls nothing verified on an adapter that never searches", async () => {
    const detail = `set ${KNOB} (in-memory override); applied without a smoke test`;
    expect(await apply(forPms("medesync"))).toEqual({ ...UNVERIFIED, detail });
    expect(outcomes()).toEqual([]);
  });

  it("calls no knob verified that the walk sets itself", async () => {
    walksAndRemembers({ partial: false });
    expect(await apply(knob("true", "CORVANE_DRY_RUN"))).toMatchObject(UNVERIFIED);
    expect([walk.mock.calls, outcomes()]).toEqual([[], []]);
  });

  it("lays an override over the clinic's own, which comes back whole, and clears it with an empty one", async () => {
    const ours = { schedule_view_name: "Ours", columns: { "Dr. Roy": 2 } };
    const [fix, both] = [override({ schedule_view_name: "Theirs" }), { ...ours, schedule_view_name: "Theirs" }];
    const standing = () => getClinicOverride("opendental");
    await setClinicOverride("opendental", ours);
    walk.mockRejectedValueOnce(new Error("Lost"));
    expect([await apply(fix), await standing()]).toMatchObject([NOT_IN_FORCE, ours]);

    walksAndRemembers({ partial: false });
    expect([await apply(fix), await standing()]).toEqual([expect.objectContaining({ verified: true }), both]);
    expect(await apply(fix)).toMatchObject({ detail: expect.stringContaining("already present") });
    expect([await apply(override({})), await standing()]).toEqual([expect.objectContaining({ verified: true }), {}]);

    noteTrial({ pmsId: "opendental", patch: {}, before: both });
    await clearClinicOverride("opendental");
    await takeBackUnfinishedTrial();
    expect(await standing(), "at the next start").toEqual(both);
    noteTrial({ pmsId: "opendental", patch: { schedule_view_name: "Theirs" }, before: ours });
    await takeBackUnfinishedTrial();
    expect(await standing()).toEqual(ours);
  });

  it.each([
    ["show", "apply failed: could not read the current override"],
    ["set", "apply failed: clinic-config set produced no JSON result"],
  ])("leaves the clinic's override when the engine's %s ends without a word", async (verb, detail) => {
    putOverride(home, "opendental", { schedule_view_name: "Ours" });
    wish(home, { trouble: "ends without a result", onlyIn: `clinic-config ${verb}` });
    expect(await apply(override({ schedule_view_name: "Theirs" }))).toEqual({ ...NOT_IN_FORCE, detail });
    expect(readOverrides(home).opendental?.schedule_view_name).toBe("Ours");
  });

  it("doesn't call a way back that failed reverted", async () => {
    walk.mockRejectedValue(new Error("Lost"));
    wish(home, { trouble: "crashes at once", onlyIn: "clinic-config clear" });
    expect(await apply(override({}))).toEqual({
      ...UNVERIFIED,
      detail:
        "applied profile override; re-verify failed (Lost) — could not be reverted (clinic-config clear produced no JSON result)",
    });
    expect(outcomes()).toEqual(["unresolved opendental"]);
    await takeBackUnfinishedTrial();
    wish(home, {});
    await takeBackUnfinishedTrial();
    expect(readOverrides(home)).toEqual({});
  });

  it("owes the clinic its own override until that is back, and applies no other fix before", async () => {
    putOverride(home, "opendental", { schedule_view_name: "Ours" });
    walk.mockRejectedValueOnce(new Error("Lost"));
    wish(home, { trouble: "crashes at once", onlyIn: "Ours" });
    expect(await apply(override({}))).toMatchObject(UNVERIFIED);
    const detail = "apply failed: an earlier override could not be reverted";
    const next = override({ schedule_view_name: "Theirs" }, "dentrix");
    for (const fix of [next, knob("0.5")]) expect(await apply(fix)).toEqual({ ...NOT_IN_FORCE, detail });
    wish(home, {});
    await apply(next);
    expect(readOverrides(home)).toMatchObject({
      opendental: { schedule_view_name: "Ours" },
      dentrix: next.fix.patch,
    });
  });

  it("keeps the note of an earlier way back that can't be read just then, and sets nothing", async () => {
    const note = userDataPath("fleet", "override-on-trial.json");
    mkdirSync(dirname(note), { recursive: true });
    symlinkSync(note, note);
    expect(await apply(override({}))).toMatchObject(NOT_IN_FORCE);
    expect([lstatSync(note).isSymbolicLink(), readOverrides(home)]).toEqual([true, {}]);
    rmSync(note);
  });

  it("leaves an override at the next start that was kept, or that somebody has changed since", async () => {
    walksAndRemembers({ partial: false });
    const fix = override({ schedule_view_name: "Theirs" });
    expect(await apply(fix)).toMatchObject({ verified: true });
    await takeBackUnfinishedTrial();
    expect(await getClinicOverride("opendental")).toEqual(fix.fix.patch);
    noteTrial({ pmsId: "opendental", patch: { schedule_view_name: "Untried" }, before: null });
    await takeBackUnfinishedTrial();
    expect([await getClinicOverride("opendental"), readTrial()]).toEqual([fix.fix.patch, null]);
  });

  it("asks the engine for its coverage, and finds no override under a name that every object has", async () => {
    expect(await probeUiaCoverage("dentrix")).toMatchObject({ recommended_mode: "vlm-only" });
    expect(await getClinicOverride("__proto__")).toBeNull();
  });
});

describe("the stored recipes", () => {
  const file = (id: string) => userDataPath("fleet", "recipes", `${id}.recipe.json`);

  it("hold each fix once, and a torn one spoils nothing", async () => {
    const { stored, contentSha256 } = await storeRecipe(valid({ trust: "trusted", patient: "Amélie" }));
    expect(stored).toBe(true);
    expect(await storeRecipe(valid({ recipe_id: "other" }))).toMatchObject({ stored: false, duplicate: true });
    writeFileSync(file("torn"), '{"schema": "rec');
    expect((await listShareableRecipes()).recipes).toMatchObject([{ recipeId: "fix-1.b", contentSha256 }]);
    expect(await readRecipe("torn")).toEqual({ error: "recipe file did not parse: torn" });
    expect(await readRecipe("../torn")).toEqual({ error: "invalid recipe id" });
    const recipeJson = expect.stringMatching(/^\{"created_at":(?!.*Amélie).*"trust":"candidate"/);
    expect(await readRecipe("fix-1.b")).toEqual({ recipeJson });
  });

  it("are 500 at most: the oldest gives way", async () => {
    mkdirSync(userDataPath("fleet", "recipes"), { recursive: true });
    for (let n = 0; n < 500; n += 1) writeFileSync(file(`r${n}`), "");
    utimesSync(file("r250"), 1, 1);
    await storeRecipe(valid({}));
    const names = readdirSync(userDataPath("fleet", "recipes"));
    expect([names.length, names.includes("r250.recipe.json")]).toEqual([500, false]);
  });
});
