// From the practice's server through its engine, a real child, into the library and the clinic's rules.
import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { testEngine } from "../../../../dev/practice/engine/testEngine.ts";
import { wish } from "../../../../dev/practice/engine/wishes.ts";
import { type PracticeWebApp, startWebApp } from "../../../../dev/practice/webApp/server.ts";
import { until } from "../../../../test/patience.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { saveSettings } from "../../base/settings.ts";
import { inflightChildCount, killAllInflightChildren } from "../../engine/process/children.ts";
import { purgeIfClinicChanged, rewindPrefPullCursor } from "../../preferences/clinic.ts";
import { preferencesPath, readEnvelope } from "../../preferences/envelope.ts";
import { forgetRefusedJwt, getAppJwt } from "../../webApp/appJwt.ts";
import { installSkill } from "../skills/install.ts";
import { listTaughtSkills } from "../skills/lists.ts";
import { EPOCH_ISO, syncFleetState } from "../syncState.ts";
import { runPrefsCycle } from "./prefsPuller.ts";
import { runCycle } from "./skillsPuller.ts";

const server = vi.hoisted(() => ({ origin: "" }));
vi.mock("electron", () => ({
  app: { isPackaged: false, getAppPath: () => "/nowhere/tarnel", getVersion: () => "1.0.0" },
  BrowserWindow: { getAllWindows: () => [] },
  net: { fetch },
}));
vi.mock("../../webApp/origin.ts", () => ({ appTargetBase: () => server.origin }));
vi.mock("../../webApp/appJwt.ts");
vi.mock("../skills/install.ts", { spy: true });

const home = testEngine();
let fleet: PracticeWebApp["fleet"];

beforeEach(async () => {
  const webApp = await startWebApp();
  webApp.engineHome = home;
  server.origin = webApp.origin;
  fleet = webApp.fleet;
  vi.resetAllMocks();
  vi.mocked(getAppJwt).mockResolvedValue("signed.in.practice");
  saveSettings({ fleetSync: {} });
  wish(home, {});
  for (const path of [join(home, "skill_library"), preferencesPath()]) rmSync(path, { recursive: true, force: true });
  return webApp.stop;
});
afterEach(() => vi.useRealTimers());

describe("the pull of skills", () => {
  const promote = (task: string, at?: string) => fleet.promote(fleet.sampleSkill("opendental", task), at);
  const installed = async () => (await listTaughtSkills()).map(({ taskId }) => taskId);
  const cursor = () => syncFleetState().lastSkillPullAt;
  /** For tests of counting, where the engine would only take time. */
  const withoutEngine = () => vi.mocked(installSkill).mockResolvedValue({ installed: true, detail: "" });

  it("passes over a foreign and a changed skill for good, and removes a recalled one once", async () => {
    const [good, changed] = [fleet.sampleSkill("opendental", "good"), fleet.sampleSkill("opendental", "changed")];
    fleet.promote(fleet.sampleSkill("opendental", "foreign", { foreign: true }));
    fleet.promote({ ...changed, skillJson: changed.skillJson.replace('"read"', '"high_risk_write"') });
    const last = fleet.promote(good);
    await runCycle();
    expect([await installed(), cursor()]).toEqual([["good"], last]);

    fleet.recalled.push(null, 7, { task_signature: "a::b::c", signable_sha256: "0".repeat(64) });
    fleet.recall({ ...good, signableSha256: "1".repeat(64) });
    await runCycle();
    expect(await installed()).toEqual(["good"]);
    fleet.recall(good);
    wish(home, { trouble: "crashes at once" });
    await runCycle();
    expect(syncFleetState().handledRecallKeys).toHaveLength(2);
    wish(home, {});
    await runCycle();
    expect([await installed(), syncFleetState().handledRecallKeys.length]).toEqual([[], 3]);
  });

  it("comes back to a skill whose engine was stopped or said nothing, and leaves no staged file", async () => {
    const at = promote("first");
    wish(home, { trouble: "hangs" });
    const cycle = runCycle();
    await until(inflightChildCount);
    killAllInflightChildren();
    await cycle;
    wish(home, { trouble: "crashes at once" });
    await runCycle();
    expect([cursor(), readdirSync(userDataPath("fleet", "incoming"))]).toEqual([null, []]);
    wish(home, {});
    await runCycle();
    expect([await installed(), cursor()]).toEqual([["first"], at]);
  });

  it("installs nothing while its place can't be noted, and takes recalled skills away all the same", async () => {
    const recalled = fleet.sampleSkill("opendental", "recalled");
    const at = [fleet.promote(recalled)];
    await runCycle();
    at.push(promote("next"));
    fleet.recall(recalled);
    mkdirSync(userDataPath("settings.json.tmp"));
    for (let cycle = 0; cycle < 2; cycle += 1) await runCycle();
    expect([vi.mocked(installSkill).mock.calls.length, await installed(), cursor()]).toEqual([1, [], at[0]]);
    rmSync(userDataPath("settings.json.tmp"), { recursive: true });
    await runCycle();
    expect([await installed(), cursor()]).toEqual([["next"], at[1]]);
  });

  it("takes five a cycle, and never leaves the cursor between two of one instant", async () => {
    const times = ["1", "2", "3", "4", "5", "6", "7", "7"].map((day) => promote(`t${day}`, `2026-01-0${day}`));
    const install = withoutEngine();
    await runCycle();
    expect([install.mock.calls.length, cursor()]).toEqual([5, times[4]]);
    for (const detail of ["", "", "install failed to run: busy"]) {
      install.mockResolvedValueOnce({ installed: !detail, detail });
    }
    await runCycle();
    expect(cursor()).toBe(times[5]);
  });

  it("drains all pages for its own softwares at first, unless the page is pulling", async () => {
    fleet.skills.pageSize = 6;
    for (let n = 0; n < 20; n += 1) fleet.promote(fleet.sampleSkill(n < 2 ? "dentrix" : "opendental", `t${n}`));
    const install = withoutEngine();
    syncFleetState({ pmsFamilies: ["opendental"], pullHeartbeatAt: new Date().toISOString() });
    await runCycle();
    expect([install.mock.calls.length, syncFleetState().catalogDrainedAt]).toEqual([5, null]);
    syncFleetState({ pullHeartbeatAt: EPOCH_ISO });
    await runCycle();
    expect([install.mock.calls.length, syncFleetState().catalogDrainedAt]).toEqual([18, expect.any(String)]);
  });

  it("finds its way through a page of rubbish", async () => {
    const skills = [null, 3, { skill_json: "{}" }, { promoted_at: "2026-01-01", skill_json: 4 }];
    fleet.skills.troubles.push({ body: "<html>" }, { body: JSON.stringify({ skills, recalled: "all" }) });
    await runCycle();
    expect(cursor()).toBeNull();
    await runCycle();
    expect([cursor(), existsSync(join(home, "skill_library"))]).toEqual(["2026-01-01", false]);
  });
});

describe("the pull of rules", () => {
  const texts = () => readEnvelope().preferences.map(({ text }) => text);
  const cursor = () => syncFleetState().lastPrefPullAt;
  beforeEach(() => {
    rewindPrefPullCursor.connect(() => void syncFleetState({ resetPrefCursor: true }));
    purgeIfClinicChanged("maple-street");
  });

  it("drops a page that was asked for before the clinic changed, and starts over", async () => {
    fleet.saveRule("harbour-view", "Harbour's rule");
    fleet.saveRule("maple-street", "Maple's rule");
    fleet.rules.troubles.push("stalls");
    const cycle = runPrefsCycle();
    await until(() => fleet.rules.requests.length);
    expect(await runPrefsCycle()).toBe("in-flight");
    purgeIfClinicChanged("harbour-view");
    fleet.rules.letGo();
    expect([await cycle, readEnvelope().clinic_id, texts(), cursor()]).toEqual([
      "superseded",
      "harbour-view",
      [],
      EPOCH_ISO,
    ]);
    expect([await runPrefsCycle(), texts(), await runPrefsCycle()]).toEqual(["merged", ["Harbour's rule"], "empty"]);
  });

  it.each([
    [[401], "merged"],
    [[401, 401], "auth-churn"],
    [[404], "http-error"],
    [[500], "http-error"],
    [[{ body: "<html>" }], "parse-failed"],
    [[{ body: "null" }], "empty"],
  ] as const)("after %j it is %s", async (troubles, outcome) => {
    const at = fleet.saveRule("maple-street", "A rule");
    fleet.rules.troubles.push(...troubles);
    expect([await runPrefsCycle(), cursor()]).toEqual([outcome, outcome === "merged" ? at : EPOCH_ISO]);
    const refusals = troubles.filter((trouble) => trouble === 401);
    expect(vi.mocked(forgetRefusedJwt).mock.calls).toEqual(refusals.map(() => ["signed.in.practice"]));
  });

  it("passes over rows that are no rules", async () => {
    fleet.rules.troubles.push({ body: JSON.stringify({ preferences: [null, 7, { scope: null }], cursor: "2026" }) });
    expect([await runPrefsCycle(), texts(), cursor()]).toEqual(["merged", [], "2026"]);
  });

  it.each(["stalls", "never ends"] as const)("hangs up on a feed that %s", async (trouble) => {
    fleet.rules.troubles.push(trouble);
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const bodyAsked = vi.spyOn(Response.prototype, "json");
    const cycle = runPrefsCycle();
    await until(() => (trouble === "stalls" ? fleet.rules.requests : bodyAsked.mock.calls).length);
    vi.advanceTimersByTime(60_000);
    expect(await cycle).toBe(trouble === "stalls" ? "fetch-failed" : "parse-failed");
    await until(() => fleet.rules.requests[0]?.signal.aborted);
  });

  it("rests for good once the server has no such collection", async () => {
    fleet.rules.troubles.push("collection missing");
    expect([await runPrefsCycle(), await runPrefsCycle()]).toEqual(["collection-missing", "lane-disabled"]);
  });
});
