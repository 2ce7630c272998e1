import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { wish } from "../../dev/practice/engine/wishes.ts";
import { TARNEL_VERSION } from "../../src/main/base/texts/version.ts";
import { type Program, startProgram } from "../program.ts";

const sessionIsOpen = (program: Program) => existsSync(join(program.userData, "logs", "session.json"));
const windowNames = async (program: Program) => (await program.desk()).windows.map(({ name }) => name).toSorted();

/** Makes the web app's page one that doesn't want to go. */
async function unfinishedPage(program: Program): Promise<Page> {
  const page = await program.page("main");
  // Playwright would say "Leave" for the person unless somebody else listens.
  page.on("dialog", () => {});
  // Only a page that somebody has touched may refuse.
  await page.getByText("Inside Tarnel").click();
  await page.evaluate(() => addEventListener("beforeunload", (event) => event.preventDefault()));
  return page;
}

async function startEndlessRun(program: Program, page: Page): Promise<void> {
  wish(program.webApp.engineHome, { trouble: "hangs" });
  await page.evaluate(() => void window.corvaneTarnel.listPatients("open-dental-cua").catch(() => {}));
  await program.until("the engine", async () => program.engines().length > 0);
}

test("a quit that the page refuses changes nothing, and Leave ends it all", async () => {
  await using program = await startProgram();
  const page = await unfinishedPage(program);
  await program.order({ menu: "Settings…" });
  await startEndlessRun(program, page);

  await program.order({ menu: "Quit Tarnel" });
  expect(await program.answer("Stay")).toContain("Leave this page? It isn't finished.");
  expect(await page.evaluate(() => window.corvaneTarnel.getVersion())).toBe(TARNEL_VERSION);
  expect(await windowNames(program)).toEqual(["main", "overlay", "pointer", "settings"]);
  expect(program.engines()).toHaveLength(1);
  expect(sessionIsOpen(program)).toBe(true);

  await program.order({ menu: "Quit Tarnel" });
  await program.answer("Leave");
  expect(await program.ended()).toBe(0);
  expect(program.engines()).toEqual([]);
  expect(sessionIsOpen(program)).toBe(false);
});

test("Esc stops a run while the question is open", async () => {
  await using program = await startProgram();
  await startEndlessRun(program, await unfinishedPage(program));
  await program.order({ menu: "Quit Tarnel" });
  await program.until("the question", async () => (await program.desk()).questions[0]);
  await program.until("the engine's end", async () => {
    await (await program.desktop()).personActs({ kind: "key", keycode: 1 });
    return program.engines().length === 0;
  });
  expect((await program.desk()).questions).toHaveLength(1);
});

test("Leave repeats what was refused: a reload, a link, the cross, but no quit that was taken back", async () => {
  await using program = await startProgram();
  const page = await unfinishedPage(program);
  const leave = () => Promise.all([page.waitForEvent("load"), program.answer("Leave")]);
  await program.order({ menu: "Reload" });
  await leave();

  await unfinishedPage(program);
  await page.keyboard.press("F5");
  await leave();

  await unfinishedPage(program);
  await page.evaluate(() => void setTimeout(() => location.assign("/patients")));
  await leave();
  expect(new URL(page.url()).pathname).toBe("/patients");

  await unfinishedPage(program);
  await program.order({ menu: "Settings…" });
  await program.order({ menu: "Quit Tarnel" });
  await program.answer("Stay");
  await program.order({ close: "main" });
  await program.answer("Leave");
  await program.until("the window to go", async () => !(await windowNames(program)).includes("main"));
  await (await program.page("settings")).evaluate(() => window.corvaneTarnel.getVersion());
  expect(sessionIsOpen(program)).toBe(true);
});

test("when Windows ends the session, the program shuts down without a question", async () => {
  await using program = await startProgram();
  await startEndlessRun(program, await unfinishedPage(program));
  await program.order({ endSession: true });
  await program.ended();
  expect(program.engines()).toEqual([]);
  expect(sessionIsOpen(program)).toBe(false);
});

test("a second launch while the last window closes leaves no program that is half shut down", async () => {
  await using program = await startProgram();
  await program.page("main");
  await program.order({ menu: "Settings…" });
  const settings = await program.page("settings");
  const slowPage = await settings.context().newCDPSession(settings);
  await slowPage.send("Debugger.enable");
  await settings.evaluate(`addEventListener("beforeunload", () => { debugger; })`);
  const isClosing = new Promise((resolve) => slowPage.once("Debugger.paused", resolve));
  await program.order({ menu: "Quit Tarnel" });
  await isClosing;

  await using _second = await startProgram({ home: program.home });
  await program.said(/second launch: not-ready/);
  slowPage.send("Debugger.resume").catch(() => {});
  expect(await program.ended()).toBe(0);
});
