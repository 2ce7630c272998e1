import { readlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startWebApp } from "../../dev/practice/webApp/server.ts";
import { startProgram } from "../program.ts";

test("an installed Tarnel runs the engine that it was shipped with, believes only what it was built with, and quits with all that runs from there", async () => {
  await using program = await startProgram({
    // Newer than the one on offer, which would else take its place as soon as it has arrived.
    installed: { engineVersion: "0.3.99" },
    env: { TARNEL_BUILD_SETTINGS: JSON.stringify({ productionOrigin: "http://localhost:1" }) },
  });
  const page = await program.page("main");
  expect(readlinkSync(`/proc/${program.pid}/cwd`), "its working folder").toBe(program.userData);
  expect(new URL(page.url()).origin).toBe(program.webApp.origin);
  expect(await page.evaluate(() => window.corvaneTarnel.getAppTarget())).toBe("prod");
  await page.evaluate(() => void window.corvaneTarnel.listPatients("open-dental-cua").catch(() => {}));
  await program.said(/engine 0\.3\.99 begins import-todays-charts/);

  // The engine's own tool may outlive it, and would hold its files against an installer.
  const tool = join(program.home, "Programs/Corvane Tarnel/resources/cua-runtime/tools/ffmpeg.exe");
  await (await program.desktop()).startProcess({ exe: "ffmpeg.exe", path: tool });
  expect(await program.quit()).toBe(0);
  expect(program.output).toMatch(/killing \d+ process\(es\) under cua-runtime before quit/);
});

test("in an installed Tarnel, the web app has the microphone, and another port of the workstation opens outside", async () => {
  await using other = await startWebApp();
  await using program = await startProgram({ installed: true });
  const page = await program.page("main");
  expect(await page.evaluate(async () => (await navigator.mediaDevices.getUserMedia({ audio: true })).active)).toBe(
    true,
  );

  await page.evaluate((origin) => {
    window.open(`${origin}/popup`);
    location.assign(`${origin}/link`);
  }, other.origin);
  await program.until("the person's browser", async () => (await program.desk()).opened.length === 2);
  const { opened, windows } = await program.desk();
  expect(opened.toSorted()).toEqual([`${other.origin}/link`, `${other.origin}/popup`]);
  expect(windows.map(({ url }) => url)).toEqual([`${program.webApp.origin}/`]);
  expect(other.requests).toEqual([]);

  // A frame may show it, and finds nothing of Tarnel.
  const framed = page.waitForEvent("framenavigated", (frame) => frame.url().startsWith(other.origin));
  await page.evaluate((src) => {
    document.body.append(Object.assign(document.createElement("iframe"), { src }));
  }, other.origin);
  const frame = await framed;
  expect(await frame.evaluate(() => typeof window.corvaneTarnel)).toBe("undefined");
});
