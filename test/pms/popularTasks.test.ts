import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { dayFromToday } from "../../dev/practice/day.ts";
import { type EngineWishes, letGo, wish } from "../../dev/practice/engine/wishes.ts";
import { type Program, startProgram } from "../program.ts";
import { openTasksOnScreen, shows } from "../steps/tasks.ts";
import { tellCall } from "../steps/visit.ts";
import { actUntil, dismissPane, everythingIsBack, makeTrouble, pressLast } from "../support/onScreen.ts";
import { keepScreenPicture } from "../support/pictures.ts";

let program: Program;
let webApp: Page;

const engineHome = () => program.webApp.engineHome;
const engineIs = (wishes: EngineWishes) => wish(engineHome(), { paceMs: 20, ...wishes });
const keepPicture = (name: string, page = webApp) => keepScreenPicture(program, `tasks-${name}`, page);
const pageSays = (words: string) => webApp.locator("#task-status").getByText(words).waitFor();

async function startTask(name: string): Promise<void> {
  await webApp.locator("#task-choice").selectOption({ label: name });
  await webApp.getByRole("button", { name: "Run the task" }).click();
}

/** Answers the overlay's page once the engine holds still in the schedule's second step. */
async function startHeldSync(): Promise<Page> {
  engineIs({ holdsAt: "reading the grid" });
  await startTask("Sync the schedule");
  await program.said(/\[practice\] holding/);
  await program.until("the overlay on screen", async () => (await program.window("overlay")).visible);
  return program.page("overlay");
}

beforeAll(async () => {
  program = await startProgram();
  webApp = await openTasksOnScreen(program);
});
beforeEach(() => {
  program.output = "";
  engineIs({});
});
afterAll(() => program.stop());

describe("a receptionist gives the agent a task", () => {
  it("opens a patient, whose chart stays in front", async () => {
    expect((await program.window("main")).focused).toBe(true);
    await startTask("Open a patient");
    await pressLast(await program.page("overlay"), "Looks right");
    await everythingIsBack(program);
    const windows = await (await program.desktop()).enumVisibleTitledWindows();
    expect(windows.map(({ title }) => title)).toEqual(["Open Dental {Admin}", "Corvane – practice"]);
    expect((await program.window("main")).focused).toBe(false);
  });

  it("follows its steps, pauses it with the mouse, and opens its receipt", async () => {
    const overlay = await startHeldSync();
    expect((await program.window("main")).visible).toBe(false);
    await keepPicture("1-working", overlay);
    const said = webApp.getByText("Paused while you use the mouse.");
    await actUntil(program, { kind: "wheel" }, () => /\[agentic\] paused/.test(program.output) && said.isVisible());
    letGo(engineHome());
    await pageSays("10 appointments read.");
    await everythingIsBack(program);
    expect(await webApp.getByRole("listitem").first().innerText()).toBe("Open the schedule ✓");
    await keepPicture("2-done");
    await webApp.getByRole("button", { name: "Show steps" }).first().click();
    await webApp.getByText("4. Find out who is who: pass").waitFor();
  });

  it.each(["overlay", "page"])("answers its question on the %s", async (where) => {
    await makeTrouble(webApp, "The agent asks");
    await startTask("Find appointments");
    const overlay = await program.page("overlay");
    await overlay.getByText("Which columns should I read?").waitFor();
    await keepPicture("3-question", overlay);
    await (where === "page" ? webApp : overlay).getByRole("button", { name: "Only Dr. Gagnon's" }).click();
    await program.said(/The answer is Only Dr\. Gagnon's/);
    await pageSays("2 appointments found.");
    await everythingIsBack(program);
  });

  it("presses Esc, is told that it has stopped, and keeps the keyboard", async () => {
    const overlay = await startHeldSync();
    // No press may follow the stop: whoever is seen at work after it keeps the keyboard anyway.
    await actUntil(program, { kind: "key", keycode: 1 }, () => program.output.includes("[monitor] paused by=key"));
    await shows(overlay, "You pressed Esc");
    await pageSays("The task was stopped.");
    expect(await program.window("main")).toMatchObject({ visible: true, focused: false });
    await keepPicture("4-esc", overlay);
    await dismissPane(program);
  });

  it("stops by Esc what asks on a call's card, which has no buttons", async () => {
    engineIs({ asks: { question: "Which columns?", options: ["All", "Mine"] } });
    await program.hold("unanswered pane");
    await tellCall(webApp);
    await startTask("Find appointments");
    await (await program.page("liveCall")).getByText("Which columns?").waitFor();
    await actUntil(program, { kind: "key", keycode: 1 }, () => program.engines().length === 0);
    await pageSays("The task was stopped.");
    await program.release("unanswered pane");
    await tellCall(webApp, { status: "ended" });
    await everythingIsBack(program);
  });

  it("finds the day empty, and types another", async () => {
    engineIs({ day: "empty" });
    await startTask("Sync the schedule");
    const overlay = await program.page("overlay");
    await overlay.getByText("Nothing is on the schedule for").waitFor();
    engineIs({});
    const type = async (day: string) => {
      await overlay.getByPlaceholder("Type a day").fill(day);
      // The window may be gone before the key is up again.
      await overlay.keyboard.press("Enter").catch((error) => expect(overlay.isClosed(), error).toBe(true));
    };
    await type("some day");
    await overlay.getByText("couldn't tell which day that is").waitFor();
    await keepPicture("5-empty-day", overlay);
    await type(dayFromToday(14));
    await webApp.getByRole("cell", { name: "Crown seating, tooth 26" }).waitFor();
    await everythingIsBack(program);
  });

  it.each<[string, EngineWishes, string]>([
    ["Nothing is on the schedule", { day: "empty" }, "0 appointments"],
    ["Which columns?", { asks: { question: "Which columns?", options: ["All", "Mine"] } }, "The task was stopped."],
  ])("closes the window that asks %j, and has the screen back", async (question, wishes, said) => {
    engineIs(wishes);
    await startTask("Sync the schedule");
    await (await program.page("overlay")).getByText(question).waitFor();
    await program.order({ close: "overlay" });
    await everythingIsBack(program);
    await pageSays(said);
  });

  it("sees why it failed, and that a result may be incomplete", async () => {
    engineIs({ fails: { reason: "The grid went blank.", at: "afternoon" } });
    await startTask("Sync the schedule");
    const overlay = await program.page("overlay");
    await overlay.getByText("The grid went blank. 7 rows were still captured before it stopped.").waitFor();
    await pageSays("The grid went blank.");
    await keepPicture("6-failed", overlay);
    // The next run takes the pane's place.
    engineIs({ partial: true });
    await program.hold("last pane");
    await startTask("Check the claims");
    await shows(overlay, "3 results from Open Dental. May be incomplete");
    await program.release("last pane");
    await everythingIsBack(program);
  });

  it("has a rule followed, and the run's recording goes to the maker for review", async () => {
    const rule = { clinicId: "c1", pmsId: "opendental", taskId: "ledger_read", text: "Skip the estimates." };
    await webApp.evaluate((typed) => window.corvaneTarnel.prefsSave({ ...typed, source: "typed" }), rule);
    await startTask("Read an account");
    await pageSays("The account was read.");
    const [, sealed] = await program.until("the bundle", async () =>
      [...program.webApp.support.uploads].find(([name]) => name.includes("valreview_")),
    );
    const journal = program.webApp.support.open(sealed).find(({ name }) => name === "stderr.log");
    expect(String(journal?.bytes)).toContain("I'm following your rule: Skip the estimates.");
    await everythingIsBack(program);
  });

  it("has it wait behind a walk through today's charts", async () => {
    engineIs({ holdsAt: "looking for today's column", patientsFirst: 1 });
    const walk = webApp.evaluate(() => window.corvaneTarnel.listPatients("open-dental-cua"));
    await program.said(/\[practice\] holding/);
    await startTask("Check the claims");
    await pageSays("Waiting for the screen…");
    await keepPicture("7-waiting", await program.page("overlay"));
    letGo(engineHome());
    expect(await walk).toHaveLength(1);
    await pageSays("3 claims are out.");
    expect(program.output.lastIndexOf("[cua] ")).toBeLessThan(program.output.indexOf("[cua-claim-status] "));
    await everythingIsBack(program);
  });

  it("closes a question that was up before a call, and the run on the call's card goes on", async () => {
    await webApp.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches());
    engineIs({ day: "empty" });
    await startTask("Sync the schedule");
    await (await program.page("overlay")).getByText("Nothing is on the schedule").waitFor();
    await tellCall(webApp);
    engineIs({ holdsAt: "looking for today's column", patientsFirst: 1 });
    const walk = webApp.evaluate(() => window.corvaneTarnel.listPatients("open-dental-cua"));
    await program.said(/\[practice\] holding/);
    await program.order({ close: "overlay" });
    await pageSays("0 appointments");
    letGo(engineHome());
    expect(await walk).toHaveLength(1);
    await tellCall(webApp, { status: "ended" });
    await everythingIsBack(program);
  });

  it("leaves the page in the middle of it, and the next routine starts clean", async () => {
    await startHeldSync();
    await webApp.reload();
    await webApp.getByLabel("Practice software").selectOption("open-dental-cua");
    letGo(engineHome());
    await everythingIsBack(program);
    await webApp.getByRole("button", { name: "Read tomorrow's schedule" }).click();
    await webApp.getByText("Read 1 schedule rows.").waitFor();
    await everythingIsBack(program);
  });
});
