import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { startBrowser } from "../../dev/gallery/openOverlay.ts";
import { dayFromToday } from "../../dev/practice/day.ts";
import { type EngineWishes, letGo, wish } from "../../dev/practice/engine/wishes.ts";
import { PATIENCE_MS } from "../patience.ts";
import { crash, type Program, startProgram } from "../program.ts";
import { actUntil, everythingIsBack, pressLast } from "../support/onScreen.ts";
import { keepScreenPicture } from "../support/pictures.ts";

let program: Program;
let webApp: Page;

const keepPicture = (name: string, page = webApp) => keepScreenPicture(program, `patients-${name}`, page);

const engineIs = (wishes: EngineWishes) =>
  wish(program.webApp.engineHome, { paceMs: 100, patientsFirst: 3, ...wishes });

const engineGoesOn = () => letGo(program.webApp.engineHome);

/** Presses the button, and answers the page of the overlay that opens. The engine waits in its first step. */
async function readPatients(wishes: EngineWishes = {}): Promise<Page> {
  engineIs({ holdsAt: "looking for today's column", ...wishes });
  await webApp.getByText("Read today's patients").click();
  const overlay = await program.page("overlay");
  await program.said(/\[practice\] holding/);
  await program.until("the overlay on screen", async () => (await program.window("overlay")).visible);
  expect((await program.window("main")).visible).toBe(false);
  return overlay;
}

beforeAll(async () => {
  program = await startProgram();
  webApp = await program.page("main");
  await webApp.getByLabel("Practice software").selectOption("open-dental-cua");
});
beforeEach(async () => {
  program.output = "";
  await webApp.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches());
  engineIs({});
});
afterAll(() => program.stop());

describe("a receptionist reads today's patients from the screen", () => {
  it("watches the agent, and has them", async () => {
    await keepPicture("1-before");
    await keepPicture("2-reading", await readPatients());
    await program.hold("last pane");
    engineGoesOn();
    await program.said(/CUA result: patients=3/);
    // A hand that only comes back to the mouse needs no keyboard elsewhere.
    await (await program.desktop()).personActs({ kind: "move", x: 9, y: 9 });
    await program.release("last pane");
    await webApp.getByText("3 patients, 10 visits today.").waitFor();
    await keepPicture("3-read");
    expect(await webApp.getByRole("row").nth(1).innerText()).toMatch(/Amélie Tremblay\s+1984-03-12/);
    expect(await webApp.locator("#events").innerText()).toContain("3 patients imported from open-dental-cua");
    await everythingIsBack(program);
    await program.until("the keyboard to be back", async () => (await program.window("main")).focused);
  });

  it("types in Open Dental while the last pane is up, and keeps the keyboard there", async () => {
    await readPatients();
    await program.hold("last pane");
    engineGoesOn();
    await program.said(/CUA result: patients=3/);
    await (await program.desktop()).personActs({ kind: "key", keycode: 30 });
    await program.release("last pane");
    await webApp.getByText("3 patients, 10 visits today.").waitFor();
    await everythingIsBack(program);
    expect(await program.window("main")).toMatchObject({ visible: true, focused: false });
  });

  it("moves the mouse, and the agent waits", async () => {
    const overlay = await readPatients();
    const said = overlay.getByText(/paused/i).first();
    await actUntil(program, { kind: "wheel" }, () => /\[agentic\] paused/.test(program.output) && said.isVisible());
    await keepPicture("4-paused", overlay);
    await program.said(/\[agentic\] resumed/);
    engineGoesOn();
    await webApp.getByText("3 patients, 10 visits today.").waitFor();
    await everythingIsBack(program);
  });

  it("presses Esc on the desk, and the agent stops", async ({ onTestFinished }) => {
    const browser = await startBrowser();
    onTestFinished(() => browser.close());
    const desk = await browser.newPage();
    // Nobody looks at its picture, which costs a core.
    await desk.route("**/screen.png", () => {});
    await desk.goto(await program.deskAddress(), { timeout: PATIENCE_MS });
    const overlay = await readPatients();
    await program.until("the agent to heed Esc", async () => {
      await desk.keyboard.press("Escape");
      return overlay.getByText("You stopped this run").isVisible();
    });
    await keepPicture("5-stopped", overlay);
    expect(program.engines()).toEqual([]);
    // Windows tells of the click before the button does, and Open Dental is still in front: that is no other work.
    await (await program.desktop()).personActs({ kind: "button" });
    await pressLast(overlay, "Dismiss");
    await webApp.getByText("Chart sync stopped").waitFor();
    await everythingIsBack(program);
    await program.until("the keyboard to be back", async () => (await program.window("main")).focused);
  });

  it("is told what to do when the agent is stuck, and tries again", async () => {
    const fails = { reason: "click target not located", at: "Chart module" };
    const overlay = await readPatients({ patientsFirst: 0, fails });
    const progressLine = overlay.locator("#progress-hud");
    await progressLine.getByText("Checking it is safe to start").waitFor();
    engineGoesOn();
    await overlay.getByText("UI didn't match what the agent expected").waitFor();
    await keepPicture("6-stuck", overlay);
    engineIs({ holdsAt: "Open the schedule" });
    await program.hold("first steps");
    await overlay.getByRole("button", { name: "Try Again" }).click();
    await progressLine.getByText("Getting started").last().waitFor();
    expect(await progressLine.locator(".tape-step").allTextContents()).toEqual(["Getting started"]);
    await program.release("first steps");
    engineGoesOn();
    await webApp.getByText("3 patients, 10 visits today.").waitFor();
    await everythingIsBack(program);
  });

  it.each<[string, EngineWishes, detail: string]>([
    ["Not everyone was imported", { fails: { reason: "lost" } }, "2 of 10 patients were imported"],
    ["Patients imported — today's schedule was not", { day: "grid_not_found" }, "couldn't find the appointment grid"],
  ])("reads what is missing: %s", async (headline, wishes, detail) => {
    const overlay = await readPatients({ patientsFirst: 2, ...wishes });
    await program.hold("last pane");
    engineGoesOn();
    for (const words of [headline, detail]) await overlay.getByText(words).waitFor();
    await program.release("last pane");
    await everythingIsBack(program);
  });

  it("has the screen back when the overlay can't stay up", async () => {
    await crash(await readPatients());
    await crash(await program.page("overlay-2"));
    await webApp.getByText("couldn't show the agent's work on screen").waitFor();
    expect(program.engines()).toEqual([]);
    await everythingIsBack(program);
  });

  it("books a visit, and sees that it is booked", async () => {
    await webApp.getByLabel("Patient", { exact: true }).fill("Théo Bélanger");
    await webApp.getByRole("textbox", { name: "Day" }).fill(dayFromToday(1));
    await webApp.getByRole("button", { name: "Book" }).click();
    await webApp.getByText(`Booked on ${dayFromToday(1)} at 14:00.`).waitFor();
    await everythingIsBack(program);
  });

  it("is told when Open Dental doesn't run", async () => {
    const desktop = await program.desktop();
    const [openDental] = (await desktop.processes()).filter(({ exe }) => exe === "OpenDental.exe");
    await desktop.endProcess(openDental?.pid ?? 0);
    await webApp.getByText("Read today's patients").click();
    await webApp.getByText("Open Dental is not running.").waitFor();
    expect((await program.desk()).windows).toHaveLength(1);
  });
});
