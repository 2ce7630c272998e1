import { once } from "node:events";
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { WITH_PRACTICE } from "../../dev/build.ts";
import { checkOutInPractice } from "../../dev/practice/checkout.ts";
import { startProgram } from "../program.ts";
import { programIsBuilt } from "../setup/sharedBuild.ts";

test("the web app finds the program, and gives it a token while one of its pictures never arrives", async () => {
  await using program = await startProgram();
  const page = await program.page("main");
  await page.getByText("Inside Tarnel").waitFor();
  expect(program.output).toMatch(/^\[session\] start/);

  const silent = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void silent.close());
  await once(silent, "listening");
  const picture = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/`;
  await page.addInitScript((address) => {
    new Image().src = address;
  }, picture);
  await page.reload({ waitUntil: "domcontentloaded" });
  program.webApp.model.script({ says: "Nobody." });
  await page.evaluate(() => window.corvaneTarnel.askAnything("Who comes today?"));
  expect(program.webApp.requests.at(-1)?.headers.authorization).toMatch(/^Bearer /);
  expect(await program.quit()).toBe(0);
  expect(program.leftRunning()).toEqual([]);
});

test("the practice comes with the program, also under a shell that knows nothing of it", async () => {
  const shell = [
    process.execPath,
    "--require",
    "./dev/electron/register.ts",
    "--import",
    "./dev/electron/desk/start.ts",
  ];
  await using program = await startProgram({ shell });
  const page = await program.page("main");
  const patients = await page.evaluate(() => window.corvaneTarnel.listPatients("open-dental-cua"));
  expect(patients.length).toBeGreaterThan(0);
  // Electron's own binary would have nothing of the stand-in to give it.
  expect(readFileSync(WITH_PRACTICE.at(-1) ?? "", "utf8")).not.toContain("dev/electron/");
});

test("the practice leaves the run files and the engine of an installed Tarnel alone", async () => {
  const theirs = mkdtempSync(join(tmpdir(), "installed-"));
  const runFile = join(theirs, "corvane-od-charts", "token");
  mkdirSync(dirname(runFile));
  writeFileSync(runFile, "");
  const home = mkdtempSync(join(tmpdir(), "tarnel-"));
  for (const name of ["TEMP", "TMP", "HOME", "LOCALAPPDATA", "CORVANE_CUA_HOME", "CORVANE_CACHE_DIR", "TMPDIR"]) {
    vi.stubEnv(name, theirs);
  }
  await using program = await startProgram({ home }).finally(() => vi.unstubAllEnvs());
  const page = await program.page("main");
  await page.evaluate(() => window.corvaneTarnel.listPatients("open-dental-cua"));
  expect(readdirSync(theirs, { recursive: true })).toEqual(["corvane-od-charts", "corvane-od-charts/token"]);
});

test("as `npm start` lays it out, Tarnel finds the engine by itself and warns of nothing", async () => {
  const home = mkdtempSync(join(tmpdir(), "tarnel-"));
  const { appFolder, env } = checkOutInPractice(home);
  await using program = await startProgram({ home, folder: appFolder, env });
  const page = await program.page("main");
  expect(await page.evaluate(() => window.corvaneTarnel.listPatients("open-dental-cua"))).not.toEqual([]);
  expect(program.output).not.toContain("[fleet-skills]");
});

test("a page API that doesn't load leaves its reason in the main log", async () => {
  await programIsBuilt();
  const folder = mkdtempSync(join(tmpdir(), "broken-"));
  for (const part of ["package.json", "build"]) cpSync(part, join(folder, part), { recursive: true });
  writeFileSync(join(folder, "build/pageApi/corvaneTarnel.cjs"), "throw new Error('half a file')");
  await using program = await startProgram({ folder });
  await (await program.page("main")).getByText("Not inside Tarnel").waitFor();
  const log = readFileSync(join(program.userData, "logs", "main.log"), "utf8");
  expect(log).toContain("[windows] the page API did not load: Error: half a file");
});

test("what a clinic has forbidden stays so when its settings file is damaged, and the log says where the copy lies", async () => {
  const noes = {
    roomListener: { enabled: false },
    micGuard: { enabled: false },
    watchtower: { telemetry: false, diagnosticRecordings: false },
    directDb: { writesAllowed: false },
    fleetSync: { shareSkills: false },
  };
  await using before = await startProgram({ settings: noes });
  await before.quit();
  const file = join(before.userData, "settings.json");
  const damaged = readFileSync(file, "utf8").replace(/}\s*$/, ",}");
  writeFileSync(file, damaged);

  await using program = await before.next("person");
  const page = await program.page("main");
  expect(await page.evaluate(() => window.corvaneTarnel.micGuardStatus())).toMatchObject({ running: false });
  await page.evaluate(() => window.corvaneTarnel.saveSettings({ launchAtLogin: false }));
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject(noes);
  expect(readFileSync(`${file}.damaged`, "utf8")).toBe(damaged);
  const log = readFileSync(join(program.userData, "logs", "main.log"), "utf8");
  expect(log.match(/\[settings\].*settings\.json\.damaged/g)).toHaveLength(1);
  expect(log).toContain("[files] settings.json was damaged; a copy is kept beside it");
});
