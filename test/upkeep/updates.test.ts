import { execFileSync } from "node:child_process";
import { existsSync, globSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Page, Route } from "playwright-core";
import { expect, test } from "vitest";
import { letGo, wish } from "../../dev/practice/engine/wishes.ts";
import type { EngineRelease } from "../../dev/practice/updates/EngineReleases.ts";
import { openArea, type Program, startProgram } from "../program.ts";
import { keepScreenPicture } from "../support/pictures.ts";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();
const loads = (program: Program) =>
  program.webApp.requests.filter(({ method, path }) => method === "GET" && path === "/").length;
const found = (program: Program, pattern: string) => globSync(pattern, { cwd: join(program.userData, "cua") }).sort();
const selfTests = (program: Program) => program.leftRunning().filter((command) => command.endsWith(" selftest"));
const checkNow = async (page: Page) => (await page.evaluate(() => window.corvaneTarnel.updateNow())).engine;
const readPatients = (page: Page) =>
  page.evaluate(() => void window.corvaneTarnel.listPatients("open-dental-cua").catch(() => {}));

/** Answers when the program's first looks at the engine and the web app are over. */
async function startInstalled(wishes: Parameters<typeof startProgram>[0] = {}) {
  const program = await startProgram({ installed: true, ...wishes });
  await program.said(/\[cua-update\] (up-to-date|disabled)/);
  await program.said(/baseline web deployment deployment-1/);
  const page = await program.page("main");
  await openArea(page, "Updates");
  return { program, page, [Symbol.asyncDispose]: () => program.stop() };
}

const readUpTo = new WeakMap<Program, number>();

/** Lets the minutes pass until the program says this, after what it was last awaited to say. */
async function minutesUntil(program: Program, line: string, hurryMs = MINUTE): Promise<void> {
  const at = () => program.output.indexOf(line, readUpTo.get(program));
  await program.until(line, async () => at() >= 0 || program.order({ hurryMs }).then(() => false));
  readUpTo.set(program, at() + line.length);
}

test("a published engine serves the next child, outlasts a restart, and retires for a newer shipped one", async () => {
  await using first = await startInstalled();
  const { program, page } = first;
  wish(program.webApp.engineHome, { paceMs: 1, patientsFirst: 1, holdsAt: "" });
  const walk = page.evaluate(() => window.corvaneTarnel.listPatients("open-dental-cua"));
  await program.said(/engine 0\.3\.93 begins import-todays-charts[\s\S]*holding/);

  await press(page, "Publish an engine");
  await page.getByText("Engine 0.3.94 is published.").waitFor();
  expect(await page.evaluate(() => window.corvaneTarnel.updateNow())).toEqual({
    ok: true,
    tarnel: expect.any(String),
    engine: "applied 0.3.94",
  });
  letGo(program.webApp.engineHome);
  await program.said(/engine 0\.3\.93 ends import-todays-charts/);
  await walk;
  await page.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches());
  await readPatients(page);
  await program.said(/engine 0\.3\.94 ends import-todays-charts/);
  await program.kill();

  await using second = await startInstalled({ home: program.home, env: { CORVANE_CUA_UPDATE_DISABLED: "1" } });
  await second.page.getByText("Version 0.3.94, which came over the air.").waitFor();
  await readPatients(second.page);
  await second.program.said(/engine 0\.3\.94 begins/);
  await press(second.page, "Publish an engine");
  await second.page.getByText("Engine 0.3.95 is published.").waitFor();
  await second.program.kill();

  await using third = await startInstalled({ home: program.home, installed: { engineVersion: "0.4.0" } });
  await readPatients(third.page);
  await third.program.said(/engine 0\.4\.0 begins/);
  expect(found(third.program, "active.*")).toEqual(["active.json.stale-0.3.94.bak"]);
});

test("a refused engine changes nothing; a sound one reloads the page when nobody is there, and brings news", async () => {
  await using started = await startInstalled();
  const { program, page } = started;
  for (const [button, version, reason] of [
    ["Publish a badly signed engine", "0.3.94", "manifest signature invalid"],
    ["Publish an engine that fails its self-test", "0.3.95", "smoke test failed: exit=1"],
  ] as const) {
    await press(page, button);
    await page.getByText(`Engine ${version} is published.`).waitFor();
    await press(page, "Check now");
    await page.getByText(`Engine: error (${reason}`).waitFor();
  }
  await page.getByText("Version 0.3.93, which came with Tarnel.").waitFor();
  await page.getByText("Incident: update_failure").nth(1).waitFor();
  await keepScreenPicture(program, "updates-refused", page);

  program.updates.engine.publish();
  await program.order({ hurryMs: 30 * MINUTE });
  await program.said(/applied 0\.3\.96/);
  await program.said(/reload waits: input-idle \(page ok\)/);
  expect(loads(program)).toBe(1);
  await program.order({ idleSeconds: 120 });
  await minutesUntil(program, "engine 0.3.96 active — reloading renderer (workstation idle) (page ok)");
  await page.getByText("Finds the new schedule of Open Dental").waitFor();
  await keepScreenPicture(program, "updates-news", page);
  await press(page, "Got it");
  await page.getByText("New in engine 0.3.96").waitFor({ state: "hidden" });
  expect(loads(program)).toBe(2);
});

test("a new deployment and a new engine wait for the page's work, and then reload it once", async () => {
  await using started = await startInstalled();
  const { program, page } = started;
  // Playwright would say "Leave" for the person unless somebody else listens.
  page.on("dialog", () => {});
  await page.evaluate(async () => {
    await window.corvaneTarnel.setRecordingActive(true);
    await window.corvaneTarnel.setPageBusy(true, ["pushing"]);
    window.onbeforeunload = (event) => event.preventDefault();
  });
  await page.getByLabel("I have unsaved work").check();
  await press(page, "Deploy a new web app");
  await page.getByText("Now deployment-2 is live.").waitFor();
  program.updates.engine.publish();
  await program.order({ idleSeconds: 3600, hurryMs: HOUR });
  await program.said(/applied 0\.3\.94/);
  await program.said(/\[web-refresh\] reload waits: mic-claim/);

  await page.evaluate(() => window.corvaneTarnel.setRecordingActive(false));
  await minutesUntil(program, "reload waits: page-claim");
  await page.evaluate(() => window.corvaneTarnel.setPageBusy(false));
  await minutesUntil(program, "reload waits: page-busy (page busy: unsaved)");
  await page.getByLabel("I have unsaved work").uncheck();
  await minutesUntil(program, "reload waits: page-refused (page ok)");
  expect([loads(program), (await program.desk()).questions]).toEqual([1, []]);

  await page.evaluate(() => {
    window.onbeforeunload = null;
  });
  await minutesUntil(program, "reloading renderer (workstation idle) (page ok)");
  await page.getByText("This page is deployment-2").waitFor();

  await program.order({ idleSeconds: 0 });
  program.webApp.deploymentId = "deployment-3";
  await program.order({ menu: "Reload" });
  await minutesUntil(program, "pending reload cancelled: the window already runs web deployment deployment-3");
  expect(loads(program)).toBe(3);

  await program.order({ idleSeconds: 3600 });
  program.webApp.deploymentId = "deployment-4";
  await minutesUntil(program, "new web deployment deployment-4 live", HOUR);
  await page.getByText("This page is deployment-4").waitFor();

  await program.order({ power: "suspend" });
  await program.order({ power: "resume" });
  program.updates.engine.publish();
  await program.until("the next engine", () => checkNow(page).then(() => program.output.includes("applied 0.3.95")));
  await program.said(/reload waits: input-idle/);
  expect(loads(program)).toBe(4);
});

test("a page that throws, talks rubbish, hangs or goes elsewhere while it is asked keeps what it holds", async () => {
  await using started = await startInstalled();
  const { program, page } = started;
  page.on("dialog", () => {});
  const whenAsked = (body: string) => page.evaluate(`void (__corvaneVersionWatch.safeToReload = () => { ${body} })`);
  /** Each wait is told only once, so the page says something sound between two troubles. */
  const saysNo = async () => {
    await whenAsked("return { ok: false, reasons: ['unsaved'] }");
    await minutesUntil(program, "(page busy: unsaved)");
  };
  program.updates.engine.publish();
  expect(await checkNow(page)).toBe("applied 0.3.94");
  await saysNo();
  await program.order({ idleSeconds: 3600 });
  for (const trouble of ["throw new Error()", "return { ok: 'yes' }", "return Promise.resolve({ ok: true })"]) {
    await whenAsked(trouble);
    await minutesUntil(program, "reload waits: page-silent (page silent after answering)");
    await saysNo();
  }

  // The page stands still for as long as the request does. After ten minutes of that it is told to reload, in vain.
  await program.release("page's answer");
  const held = Promise.withResolvers<Route>();
  await page.route("**/held", held.resolve, { times: 1 });
  await page.evaluate("void (onbeforeunload = (event) => event.preventDefault())");
  await whenAsked(`
    __corvaneVersionWatch.safeToReload = () => ({ ok: false, reasons: ["transcribing"] });
    const request = new XMLHttpRequest();
    request.open("GET", "/held", false);
    request.send();`);
  await minutesUntil(program, "reload waits: page-silent (page silent after answering: timeout)");
  await program.order({ clockAheadMs: 10 * MINUTE, hurryMs: MINUTE });
  await program.said(/reload waits: page-refused \(page silent: timeout, silent hold over\)/);
  await program.order({ idleSeconds: 0 });
  await (await held.promise).fulfill({ body: "" });
  await minutesUntil(program, "(page busy: transcribing)");
  expect([loads(program), (await program.desk()).questions]).toEqual([1, []]);

  await whenAsked("onbeforeunload = null; location.reload(); return { ok: false }");
  await minutesUntil(program, "reload waits: input-idle (page ok)");
  expect([loads(program), program.output.includes("reloading renderer")]).toEqual([2, false]);
  await program.order({ idleSeconds: 3600 });
  await minutesUntil(program, "reloading renderer (workstation idle) (page ok)");
  expect(loads(program)).toBe(3);

  // It is there, but one of its pictures never comes.
  await page.route("**/picture", () => {});
  await page.route(`${program.webApp.origin}/`, async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: `${await response.text()}<img src="/picture">` });
  });
  const asked = page.waitForRequest("**/picture");
  await program.order({ menu: "Reload" });
  await asked;
  await page.getByLabel("I have unsaved work").check();
  program.updates.engine.publish();
  expect(await checkNow(page)).toBe("applied 0.3.95");
  await minutesUntil(program, "reload waits: page-busy (page busy: unsaved)");
});

test("a recording that begins while a reload waits for a slow server calls the reload off", async () => {
  await using started = await startInstalled();
  const { program, page } = started;
  await page.route(`${program.webApp.origin}/`, () => {}, { times: 1 });
  await page.evaluate(() => {
    window.onbeforeunload = () => void setTimeout(() => window.corvaneTarnel.setRecordingActive(true));
  });
  await program.order({ idleSeconds: 3600 });
  program.updates.engine.publish();
  checkNow(page).catch(() => {});
  await program.said(/applied 0\.3\.94/);
  await program.said(/reload waits: mic-claim/);
  expect(await page.evaluate(() => window.onbeforeunload !== null)).toBe(true);

  await page.evaluate("onbeforeunload = null; corvaneTarnel.setRecordingActive(false)");
  await minutesUntil(program, "reloading renderer (workstation idle) (page ok)");
});

test("whenever the program is killed in a check, the next start has a whole engine and clears up", async () => {
  const many = Array.from({ length: 5000 }, (_, at) => ({ path: `data/${at}` }));
  const asked = (file: string) => (program: Program) => program.updates.requests.at(-1)?.endsWith(file);
  const phases: [string, EngineRelease, (program: Program) => unknown][] = [
    ["the manifest", { manifest: "stops in mid-body" }, asked("manifest.json")],
    ["the download", { bundle: "stops in mid-body" }, asked("bundle.tgz")],
    ["the unpacking", { entries: many, selfTest: "hangs" }, (program) => found(program, "tmp/*/src/data").length],
    ["the self-test", { selfTest: "hangs" }, (program) => selfTests(program).length],
    ["the activation", {}, (program) => found(program, "versions/0.3.95").length],
  ];
  await using all = new AsyncDisposableStack();
  let { program, page } = all.use(await startInstalled());
  program.updates.engine.publish();
  expect(await checkNow(page)).toBe("applied 0.3.94");
  // Whoever reads a pipe that nobody writes stands still: here between the move and the pointer.
  const previous = join(program.userData, "cua", "previous.json");
  execFileSync("mkfifo", [previous]);

  for (const [phase, release, hasReached] of phases) {
    program.updates.engine.publish({ version: "0.3.95", ...release });
    program.updates.requests.length = 0;
    checkNow(page).catch(() => {});
    await program.until(phase, async () => Boolean(hasReached(program)));
    await program.kill();
    await program.until("the self-test's end", async () => selfTests(program).length === 0);

    ({ program, page } = all.use(await startInstalled({ home: program.home })));
    await page.getByText("Version 0.3.94, which came over the air.").waitFor();
    expect([phase, found(program, "tmp/*")]).toEqual([phase, []]);
  }
  rmSync(previous);
  program.updates.engine.publish({ version: "0.3.95" });
  expect(await checkNow(page)).toBe("applied 0.3.95");
});

test("a self-test ends with the program, and no engine is blamed for that", async () => {
  await using started = await startInstalled();
  const { program, page } = started;
  program.updates.engine.publish({ selfTest: "hangs" });
  checkNow(page).catch(() => {});
  await program.until("the self-test", async () => selfTests(program).length > 0);
  expect(await program.quit()).toBe(0);
  expect(program.leftRunning()).toEqual([]);
  expect(found(program, "active.json")).toEqual([]);
  const journal = join(program.userData, "watchtower", "journal-index.jsonl");
  expect(existsSync(journal) ? readFileSync(journal, "utf8") : "").not.toContain("update_failure");
});

test("an unpackaged build takes no key from the environment", async () => {
  await using installed = await startProgram({ installed: true });
  await using program = await startProgram({ buildSettings: installed.updates.buildSettings });
  expect(await checkNow(await program.page("main"))).toBe("skipped (signing-key-unconfigured)");
  expect(program.output).toContain("[cua-update] DISABLED: a manifest URL is set");
});
