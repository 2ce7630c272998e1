/*
 * Starts Tarnel as an installed program and checks its working folder, the origin of its page and
 * the engine version it runs.
 */
import { readlinkSync } from "node:fs";
import { expect, test } from "vitest";
import { startProgram } from "./program.ts";

test("an installed Tarnel runs the engine that it was shipped with, and believes only what it was built with", async () => {
  await using program = await startProgram({
    installed: { engineVersion: "0.3.50" },
    env: { TARNEL_BUILD_SETTINGS: JSON.stringify({ productionOrigin: "http://localhost:1" }) },
  });
  const page = await program.page("main");
  expect(readlinkSync(`/proc/${program.pid}/cwd`), "its working folder").toBe(program.userData);
  // The environment names another production origin, so loading from the web app's shows that the
  // variable has no say.
  expect(new URL(page.url()).origin).toBe(program.webApp.origin);
  expect(await page.evaluate(() => window.corvaneTarnel.getAppTarget())).toBe("prod");
  // Only the engine's start matters, so the call is neither awaited nor allowed to reject.
  await page.evaluate(() => void window.corvaneTarnel.listPatients("open-dental-cua").catch(() => {}));
  await program.said(/engine 0\.3\.50 begins import-todays-charts/);
});
