import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { FIRST_ENGINE_VERSION } from "../../dev/practice/engine/home.ts";
import { putOverride, readOverrides } from "../../dev/practice/engine/library/clinicConfig.ts";
import { wish } from "../../dev/practice/engine/wishes.ts";
import { syncFleetState } from "../../src/main/fleet/syncState.ts";
import { readEnvelope } from "../../src/main/preferences/envelope.ts";
import { noteSaved, readEntry } from "../../src/main/preferences/ledgers/adjustments.ts";
import { listPrefs, savePref } from "../../src/main/preferences/store.ts";
import { beginTrial } from "../../src/main/preferences/trials.ts";
import { PATIENCE_MS } from "../patience.ts";
import { openArea, type Program, startProgram } from "../program.ts";
import { everythingIsBack, makeTrouble, pressLast } from "../support/onScreen.ts";
import { keepScreenPicture } from "../support/pictures.ts";

let program: Program;
let page: Page;

const engineHome = () => program.webApp.engineHome;
const viewName = () => readOverrides(engineHome()).opendental?.schedule_view_name;
const press = (name: string, where = "main") => page.locator(where).getByRole("button", { name, exact: true }).click();
const sees = (where: string, words: string) => page.locator(where).getByText(words).waitFor();
const keepPicture = (name: string) => keepScreenPicture(program, `fleet-${name}`, page);
const pressOnOverlay = async (name: string) => pressLast(await program.page("overlay"), name);

/** Has the area shown anew until so many rows of a table hold these words. */
function listed(table: string, words: string, count = 1): Promise<unknown> {
  const isSo = async () => {
    await openArea(page, "Learning");
    return (await page.locator(`${table} tr`, { hasText: words }).count()) === count;
  };
  return program.until(`"${words}" ${count} times in ${table}`, isSo);
}

const pull = () => program.order({ hurryMs: 15 * 60_000 });

async function start(wishes = {}): Promise<void> {
  const settings = { roomListener: { enabled: false }, micGuard: { enabled: false } };
  program = await startProgram({ ...wishes, settings, holding: ["settle card"] });
  page = await program.page("main");
  wish(engineHome(), { paceMs: 1 });
  // This process reads and writes the program's own files.
  vi.stubEnv("CORVANE_CUA_HOME", engineHome());
  vi.stubEnv("LOCALAPPDATA", program.home);
  await openArea(page, "Learning");
}

beforeAll(() => start());
afterAll(() => program.stop());

describe("what one clinic learned, all may use", () => {
  it("pulls a promoted skill and a rule, loses a recalled skill, and starts over for another clinic", async () => {
    const { fleet } = program.webApp;
    fleet.saveRule("harbour-view", "Skip the perio chart.");
    await press("Put news in the feeds");
    await sees("#skills-status", "A skill is promoted");
    await pull();
    await listed("#skills", "Print day sheet");
    await listed("#rules", "Read the allergies");
    await program.until("the pull to end", async () => syncFleetState().lastSkillPullAt);

    await page.getByLabel("Clinic").selectOption("harbour-view");
    await listed("#rules", "Read the allergies", 0);
    fleet.recall(fleet.sampleSkill("opendental", "print_day_sheet"));
    await pull();
    await listed("#skills", "Print day sheet", 0);
    await listed("#rules", "Skip the perio chart");
  });

  it("installs and recalls a skill from the page, and refuses a foreign one", async () => {
    await press("A skill with a foreign signature");
    await sees(".trouble", "Refused: the signature is no trusted signer's");
    await press("Install a sample skill");
    await sees("#skills", "twin-verified");
    await press("Recall");
    await sees("#skills-status", "Recalled.");
    await listed("#skills", "Print route slip", 0);
  });

  it("gives the calendar skill of a described software its verify run", async () => {
    await (await program.desktop()).openSoftware("AbelDent");
    const { skillJson } = program.webApp.fleet.sampleSkill("abeldent", "calendar_sync");
    await page.evaluate((json) => window.corvaneTarnel.fleetInstallSkill(json), skillJson);
    await program.said(/abeldent::calendar_sync: verify run succeeded/, 2 * PATIENCE_MS);
    await everythingIsBack(program);
  });

  it("takes a recipe back whose walk fails, keeps it when the walk goes well, and asks nobody about either", async () => {
    const readRecord = { clinicId: readEnvelope().clinic_id ?? "", pmsId: "opendental", taskId: "read_record" };
    const saved = savePref({ ...readRecord, text: "Use the toolbar.", source: "typed", status: "trial" });
    const correction = saved.ok ? saved.pref.pref_id : "";
    beginTrial(correction);
    putOverride(engineHome(), "opendental", { schedule_view_name: "Our own" });
    await makeTrouble(page, "A recipe's smoke test fails");
    await press("Apply");
    await program.until("the fix to be set", async () => viewName() === "Appts");
    await sees("#recipes-status", "— reverted");
    expect(viewName()).toBe("Our own");

    await press("Apply");
    await sees("#recipes-status", "local smoke test passed");
    expect(viewName()).toBe("Appts");
    await everythingIsBack(program);
    expect(readEntry(correction).check_armed_at, "a correction still waits to be tried with the person").toBeTruthy();
  });

  it("puts the clinic's override back at the next start when the program was killed in a recipe's smoke test", async () => {
    putOverride(engineHome(), "opendental", { schedule_view_name: "Our own" });
    wish(engineHome(), { paceMs: 1, holdsAt: "" });
    await press("Apply");
    await program.said(/\[practice\] holding/);
    await program.kill();
    expect(viewName()).toBe("Appts");

    await program.stop();
    await start({ home: program.home });
    await program.until("the clinic's own override", async () => viewName() === "Our own");
  });

  it("reverts, reinstates and checks a correction, which a new engine puts back on trial", async () => {
    await page.getByLabel("Clinic").selectOption("maple-street");
    await listed("#rules", "Skip the perio chart", 0);
    await page.locator("#rule-job").selectOption("Find overdue");
    await page.getByLabel("New rule").fill("Leave out inactive patients.");
    await press("Add rule");
    await page.getByRole("row", { name: "Leave out" }).getByRole("button", { name: "Switch off" }).click();
    await listed("#corrections", "Reverted");
    const correction = listPrefs()[0]?.pref_id ?? "";
    noteSaved(correction, "0.3.92");
    await press("Reinstate");
    await press("Revert");
    await press("Reinstate");
    await press("Check");
    await pressOnOverlay("Looks right");
    await everythingIsBack(program);
    await listed("#corrections", "Checked");
    expect(readEntry(correction).baseline, "the engine with which it was approved").toBe(FIRST_ENGINE_VERSION);
    await press("Install a sample skill");
    await sees("#skills", "twin-verified");
    await page.locator("#corrections").evaluate((table) => table.parentElement?.scrollIntoView());
    await keepPicture("learning");

    const receipt = await page.evaluate(async () => {
      const [newest] = await window.corvaneTarnel.listReceipts();
      return window.corvaneTarnel.getReceipt(newest?.id ?? "");
    });
    expect(receipt).toMatchObject({ pms_version: "24.3.41" });

    await program.stop();
    await start({ home: program.home, engineVersion: "0.4.0" });
    await program.said(/1 correction\(s\) paused for re-checking/);
    await listed("#corrections", "To be checked again");
  });
});
