/*
 * Checks the skill lists against real files in a fresh home, and the verify run against a fake
 * clock. The first suite writes skills into the library folder and reads them back through
 * `lists.ts`. The second calls `onSkillInstalled`, moves the time forward and counts the calls
 * that reach the spied adapter, so no practice software is needed. What could hold a run back is
 * mocked at the top, and each test sets just the answer it needs.
 */
import { writeFileSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { putSkill } from "../../../../dev/practice/engine/home.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import { sha256 } from "../../base/texts/sha256.ts";
import { inflightChildCount } from "../../engine/process/children.ts";
import { isAutomationOverlayActive } from "../../overlay/current.ts";
import { isRendererBusy } from "../../webApp/claims/pageClaims.ts";
import { listShareableSkills, listTaughtSkills, readSkill } from "./lists.ts";
import { onSkillInstalled } from "./verify.ts";

vi.mock("electron", () => ({}));
// Automocked functions answer undefined, so the engine looks idle until a test says otherwise.
vi.mock("../../engine/process/children.ts");
// With `spy`, the module keeps its real code, and a test can still override a single answer.
vi.mock("../../overlay/current.ts", { spy: true });
vi.mock("../../webApp/claims/pageClaims.ts");

const inHome = freshHome();
const proven = { trust: "trusted", risk_class: "read" };
const put = (task: string, fields: object, version = 1) => putSkill(inHome(), "dentrix", task, { ...fields }, version);
/**
 * Overwrites version 1 with raw text, broken if need be. `put` has to come first, since
 * `writeFileSync` makes no folders.
 */
const write = (task: string, text: string) =>
  writeFileSync(inHome("skill_library", "dentrix", task, "v01.skill.json"), text);

describe("the library, as the web app sees it", () => {
  it("offers only what is proven and harmless, and lists what was taught", async () => {
    // A core job: it is offered to others, yet missing from the taught list. Version 7 shows that
    // the number comes through from the library.
    put("calendar_sync", proven, 7);
    put("risky", { ...proven, risk_class: "high_risk_write", repaired_steps: [3, 1, 3, 0, 2.5, "4"] });
    put("doubted", { ...proven, needs_reverify: true, stats: { runs: 2, last_run_at: 1.5 } });
    // Fails twice over: its trust is not one that may be shared, and as a draft it shows up only
    // with `includeSeeds`.
    put("seed", { ...proven, trust: "twin-verified", provenance: "doc-draft" });
    put("torn", proven);
    // Cuts the JSON short, so both lists pass the skill over while `readSkill` reports it.
    write("torn", '{"trust": "tru');
    expect((await listShareableSkills()).skills).toMatchObject([
      { taskSignature: "dentrix::calendar_sync", version: 7 },
    ]);
    expect(await listTaughtSkills()).toMatchObject([
      { taskId: "doubted", needsReverify: true, runs: 2, cleanRuns: 0, lastRunAtMs: 1500, provenance: "unknown" },
      { taskId: "risky", repairedSteps: [1, 3], signed: false },
    ]);
    // The three are doubted, risky and seed.
    expect(await listTaughtSkills({ includeSeeds: true })).toHaveLength(3);
    expect(await readSkill("dentrix::torn", 1)).toEqual({ error: "skill file did not parse: dentrix::torn v1" });
    // Version 1 is valid, so it is the `..` that is refused, before it can become a folder in a
    // path.
    expect(await readSkill("..::torn", 1)).toEqual({ error: "invalid task signature" });
  });

  it("hashes a skill in one form, every key like any other", async () => {
    const rest = '"pms_id":"a","risk_class":"read","task_id":"b","trust":"trusted"';
    put("odd", {});
    // The ids differ from the folders' names, to show which of them the list uses. `__proto__` has
    // to survive as an ordinary key, and the inner `stats` has to stay while the outer one goes.
    write("odd", `{${rest}, "stats": {}, "b": {"stats": 1.0}, "__proto__": {"z": 1, "y": 2}, "10": 0, "2": 0}`);
    // Number-like keys come first and by value, 2 before 10, where sorting them as text would give
    // 10 before 2. The 1.0 is written as 1.
    const skillJson = `{"2":0,"10":0,"__proto__":{"y":2,"z":1},"b":{"stats":1},${rest}}`;
    expect(await readSkill("dentrix::odd", 1)).toEqual({ skillJson });
    expect((await listShareableSkills()).skills).toMatchObject([{ pmsId: "a", contentSha256: sha256(skillJson) }]);
  });
});

describe("the verify run of a new skill", () => {
  const adapter = adapterRegistry.get("cleardent") as Required<ReturnType<typeof adapterRegistry.get>>;
  const [run, detect] = [vi.spyOn(adapter, "runCuaPopularTask"), vi.spyOn(adapter, "detect")];
  const install = (taskId = "calendar_sync", pmsId = "cleardent") => onSkillInstalled({ pmsId, taskId });
  // Moves the clock on from where it stands and gives the number of runs so far, not just those in
  // this stretch.
  const runsAfter = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000).then(() => run.mock.calls.length);
  beforeEach(() => {
    vi.useFakeTimers();
    // Has to come before the default answers below, which it would wipe. It also clears the call
    // counts and any one-time answer left unused.
    vi.resetAllMocks();
    run.mockResolvedValue({ success: true, detail: "", taskId: "sync-calendar", partial: false });
    detect.mockResolvedValue(true);
  });
  afterEach(() => vi.useRealTimers());

  it("comes once, 15 s after the last of a burst, and only for the catalogue's calendars", async () => {
    install();
    expect(await runsAfter(10)).toBe(0);
    // `constructor` is a name that plain objects inherit, so a lookup that didn't check for own
    // keys would find something under it.
    for (const task of ["calendar_sync", "read_record", "constructor"]) install(task);
    for (const pms of ["opendental", "constructor"]) install("calendar_sync", pms);
    // The burst at 10 s starts the wait again: nothing at 24 s, one run at 25 s, and still one at
    // 625 s.
    expect([await runsAfter(14), await runsAfter(1), await runsAfter(600)]).toEqual([0, 1, 1]);
  });

  // Each case is busy for a single look. The third is free at first and busy when asked again, so
  // a page that starts in between also holds the run back.
  it.each([
    ["the engine works", () => vi.mocked(inflightChildCount).mockReturnValueOnce(1)],
    ["a page records", () => vi.mocked(isRendererBusy).mockReturnValueOnce(true)],
    ["a page has just begun to", () => vi.mocked(isRendererBusy).mockReturnValueOnce(false).mockReturnValueOnce(true)],
    ["the overlay is active", () => vi.mocked(isAutomationOverlayActive).mockReturnValueOnce(true)],
  ])("waits a minute while %s", async (_, busy) => {
    busy();
    install();
    // The look at 15 s finds it busy and the next comes at 75 s, hence nothing at 74 s and one run
    // a second later.
    expect([await runsAfter(74), await runsAfter(1)]).toEqual([0, 1]);
  });

  it("is given up after ten looks for the software", async () => {
    detect.mockResolvedValue(false);
    install();
    // The array is filled in order, so the looks are counted after the hour has passed, which
    // shows that no eleventh follows.
    expect([await runsAfter(3600), detect.mock.calls.length]).toEqual([0, 10]);
  });
});
