import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { type EngineWishes, letGo, wish } from "../../dev/practice/engine/wishes.ts";
import { type Program, startProgram } from "../program.ts";
import { openTasksOnScreen } from "../steps/tasks.ts";
import { actUntil, dismissPane, everythingIsBack } from "../support/onScreen.ts";
import { keepScreenPicture } from "../support/pictures.ts";

let program: Program;
let webApp: Page;

const engineIs = (wishes: EngineWishes) => wish(program.webApp.engineHome, { paceMs: 5, ...wishes });
const press = (name: string) => webApp.getByRole("button", { name, exact: true }).click();
const pageSays = (words: string) => webApp.locator("#look-up-status").getByText(words).waitFor();

beforeAll(async () => {
  program = await startProgram();
  webApp = await openTasksOnScreen(program);
});
beforeEach(() => {
  program.output = "";
  engineIs({});
});
afterAll(() => program.stop());

describe("the web app looks something up on screen", () => {
  it("reads the recalls, and heeds the person meanwhile", async () => {
    engineIs({ holdsAt: "recall list" });
    await press("Recalls");
    const overlay = await program.page("overlay");
    await actUntil(program, { kind: "wheel" }, () =>
      overlay
        .getByText(/paused/i)
        .first()
        .isVisible(),
    );
    letGo(program.webApp.engineHome);
    await pageSays("recalls.");
    await webApp.getByRole("row", { name: "Owen Whitford" }).getByText("Perio").waitFor();
    await everythingIsBack(program);
    await keepScreenPicture(program, "look-up-recalls", webApp);
  });

  it("keeps nothing of another patient's chart", async () => {
    engineIs({ pane: "another patient's" });
    await webApp.getByLabel("Number or name").fill("101");
    await press("Read the record");
    await pageSays("another patient's chart");
    expect(await webApp.getByRole("cell", { name: "as discussed" }).count()).toBe(0);
    await keepScreenPicture(program, "look-up-another-patient", webApp);
    await dismissPane(program);
    await everythingIsBack(program);
  });

  it.each([
    ["101", "Amélie Tremblay, number 101."],
    ["Whitford, Owen", "Owen Whitford, found by name alone."],
    ["Nobody Here", "No such patient was found."],
  ])("reads the record of %s", async (who, said) => {
    await webApp.getByLabel("Number or name").fill(who);
    await press("Read the record");
    await pageSays(said);
    if (said.startsWith("No such")) await dismissPane(program);
    else await webApp.getByRole("cell", { name: "as discussed" }).first().waitFor();
    await everythingIsBack(program);
  });

  it("opens Open Dental to read tomorrow's open times, and holds still while the person has the mouse", async () => {
    await (await program.desktop()).closeSoftware("Open Dental");
    engineIs({ holdsAt: "gaps in the schedule" });
    await press("Tomorrow's open times");
    await program.until("the card of the start", async () => (await program.window("overlay")).visible);
    await program.said(/\[practice\] holding/);
    await actUntil(program, { kind: "wheel" }, () => /\[cua-avail\] \[agentic\] paused/.test(program.output));
    letGo(program.webApp.engineHome);
    await pageSays("open times tomorrow.");
    await everythingIsBack(program);
  });
});
