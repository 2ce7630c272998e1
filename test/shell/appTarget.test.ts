// The switch between the production and the staging web app, with whatever is going on at that moment.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { wish } from "../../dev/practice/engine/wishes.ts";
import { startWebApp } from "../../dev/practice/webApp/server.ts";
import { startProgram } from "../program.ts";

const targetOf = (page: Page) => page.evaluate(() => window.corvaneTarnel.getAppTarget());
const toStaging = (page: Page) => page.evaluate(() => window.corvaneTarnel.setAppTarget("staging"));

test("only a switch that the page follows changes the target, and no token crosses over meanwhile", async () => {
  await using staging = await startWebApp();
  await using program = await startProgram({ installed: true, buildSettings: { stagingOrigin: staging.origin } });
  const page = await program.page("main");
  await page.evaluate(() => window.corvaneTarnel.saveSettings({ appTarget: "staging" }));
  expect(await targetOf(page)).toBe("prod");

  // As in a visit that is being recorded. Playwright would say "Leave" unless somebody else listens.
  page.on("dialog", () => {});
  await page.getByText("Inside Tarnel").click();
  await page.evaluate(() => addEventListener("beforeunload", (event) => event.preventDefault()));
  await toStaging(page);
  await program.until("the question", async () => (await program.desk()).questions[0]);
  await page.evaluate(() => window.corvaneTarnel.askAnything("Who comes today?"));
  expect(staging.requests.filter(({ headers }) => headers.authorization)).toEqual([]);

  await program.answer("Stay");
  expect(await targetOf(page)).toBe("prod");

  await toStaging(page);
  await program.answer("Leave");
  await page.waitForURL(`${staging.origin}/`);
  expect(await targetOf(page)).toBe("staging");
});

test("a switch during a run leaves the run and its overlay alone", async () => {
  await using program = await startProgram();
  const page = await program.page("main");
  await program.order({ menu: "Settings…" });
  const settings = await program.page("settings");
  wish(program.webApp.engineHome, { trouble: "hangs" });
  await page.evaluate(() => void window.corvaneTarnel.listPatients("open-dental-cua").catch(() => {}));
  const overlay = await program.page("overlay");
  await program.until("the engine", async () => program.engines().length > 0);
  const loadedAt = await overlay.evaluate(() => performance.timeOrigin);

  await Promise.all([page.waitForEvent("load"), settings.waitForEvent("load"), toStaging(page)]);
  expect(await overlay.evaluate(() => performance.timeOrigin)).toBe(loadedAt);
  expect(program.engines()).toHaveLength(1);
});
