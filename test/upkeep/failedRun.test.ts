import { globSync, readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { type EngineWishes, letGo, wish } from "../../dev/practice/engine/wishes.ts";
import { namesIn } from "../../src/main/watchtower/bundles/bundleFiles.ts";
import { openArea, type Program, startProgram } from "../program.ts";
import { makeTrouble, pressLast } from "../support/onScreen.ts";
import { keepScreenPicture } from "../support/pictures.ts";

type Evidence = { name: string; bytes: Buffer }[];

const watchtower = (program: Program, name: string) => join(program.userData, "watchtower", name);

/** Begins a chart walk, and answers the web app's page. All that the page is told of it goes to `told`, in order. */
async function beginWalk(program: Program, wishes: EngineWishes, trouble?: string): Promise<Page> {
  const page = await program.page("main");
  await page.evaluate(() => {
    const told: unknown[] = [];
    Object.assign(window, { told });
    window.corvaneTarnel.onWatchtowerIncident((incident) => told.push(incident));
    window.corvaneTarnel.onWatchtowerBundleReady(({ dataB64: _, ...piece }) => told.push(piece));
    window.corvaneTarnel.onCuaRunFailed((notice) => told.push(notice));
  });
  wish(program.webApp.engineHome, { paceMs: 20, ...wishes });
  if (trouble) {
    await openArea(page, "Support");
    await makeTrouble(page, trouble);
    await openArea(page, "Today");
  }
  await page.getByLabel("Practice software").selectOption("open-dental-cua");
  await page.getByText("Read today's patients").click();
  return page;
}

const told = (page: Page) => page.evaluate(() => Reflect.get(window, "told") as Record<string, unknown>[]);

/** What the engine has written so far, once it holds still. */
async function stagedEvidence(program: Program): Promise<Evidence> {
  await program.said(/\[practice\] holding/);
  const [runId = ""] = readdirSync(watchtower(program, "staging"));
  const folder = join(watchtower(program, "staging"), runId);
  const paths = globSync(join(folder, "**/*.{txt,bin}"));
  return paths.map((path) => ({ name: relative(folder, path), bytes: readFileSync(path) }));
}

function expectToHold(program: Program, sealed: Buffer, evidence: Evidence): void {
  const opened = new Map(program.webApp.support.open(sealed).map(({ name, bytes }) => [name, bytes]));
  expect(evidence.length).toBeGreaterThan(0);
  for (const { name, bytes } of evidence) expect(opened.get(name)?.equals(bytes), name).toBe(true);
}

async function expectSealedAtNextStart(killed: Program, evidence: Evidence): Promise<void> {
  expect(readdirSync(watchtower(killed, "staging"))).toHaveLength(1);
  await using program = await startProgram({ home: killed.home });
  await program.said(/startup sweep: 1 orphan run\(s\) sealed, 0 discarded/);
  const [name = "", ...others] = readdirSync(watchtower(program, "bundles"));
  expect([others, readdirSync(watchtower(program, "staging"))]).toEqual([[], []]);
  expectToHold(program, readFileSync(join(watchtower(program, "bundles"), name)), evidence);
}

test("a failed walk reaches the maker, and the person is asked about the step that its notice names", async () => {
  await using program = await startProgram();
  const page = await beginWalk(program, {}, "The next run fails");
  const overlay = await program.page("overlay");
  await overlay.getByText("The failure details were sent to support automatically.").waitFor();
  await overlay.getByText("We've already shared the diagnostic with our team automatically.").waitFor();
  await keepScreenPicture(program, "failed-run-1-pane", overlay);
  await overlay.locator("#teach").click();
  await overlay.getByText("Chart sync stopped at step 2.").waitFor();
  await overlay.getByRole("button", { name: "Never mind" }).click();
  await pressLast(overlay, "Dismiss");

  const [incident, piece, notice, ...later] = await told(page);
  expect(incident).toMatchObject({ error_code: "contract_fail", run_id: piece?.runId, bundle_id: piece?.fileName });
  expect(notice).toMatchObject({
    runId: piece?.runId,
    pmsId: "opendental",
    teachable: true,
    failure: { code: "anchor_not_found", step: 2 },
    lane: { mode: "replay" },
  });
  expect(later).toEqual([]);

  await program.until("the overlay to close", async () => (await program.desk()).windows.length === 1);
  await openArea(page, "Support");
  await page.getByText(`In ${String(notice?.bundleId).slice(0, 12)}`).waitFor();
  expect(await page.locator("#bundles td:first-child").allInnerTexts()).toEqual([
    "journal.json",
    "stderr.log",
    "steps/1.txt",
  ]);
  expect(readdirSync(watchtower(program, "staging"))).toEqual([]);
  await keepScreenPicture(program, "failed-run-2-support", page);
});

test("a large recording comes in pieces and is opened byte for byte; with one byte changed it is refused", async () => {
  await using program = await startProgram();
  const page = await beginWalk(program, { holdsAt: "Open the schedule" }, "The next run loses the network");
  const evidence = await stagedEvidence(program);
  letGo(program.webApp.engineHome);
  await page.getByText("came in 4 pieces").waitFor({ state: "attached" });
  const [sealed = Buffer.of()] = program.webApp.support.uploads.values();
  expectToHold(program, sealed, evidence);
  expect((await told(page)).at(-1)).toMatchObject({ errorCode: "http_5xx_upstream", teachable: false });

  sealed.writeUInt8(sealed.readUInt8(10_000_000) ^ 1, 10_000_000);
  expect(() => program.webApp.support.open(sealed)).toThrow("the bundle was changed");
});

test("with telemetry off nothing leaves, and the pane doesn't say that it did", async () => {
  await using program = await startProgram({ settings: { watchtower: { telemetry: false } } });
  const page = await beginWalk(program, { fails: { reason: "click target not located" } });
  const overlay = await program.page("overlay");
  await overlay.getByText("This one's on us. If it keeps happening, contact Corvane support.").waitFor();
  await keepScreenPicture(program, "failed-run-3-unreported", overlay);
  expect(await overlay.locator("#error-detail").innerText()).not.toContain("shared");
  expect(await told(page)).toEqual([]);
});

test("with the web app's window closed nobody hears of a failure, and its pane doesn't say so", async () => {
  await using program = await startProgram();
  await beginWalk(program, { holdsAt: "Open the schedule", fails: { reason: "click target not located" } });
  await program.said(/\[practice\] holding/);
  await program.order({ close: "main" });
  letGo(program.webApp.engineHome);
  const overlay = await program.page("overlay");
  await overlay.getByText("This one's on us. If it keeps happening, contact Corvane support.").waitFor();
});

test("what a program killed in a run had recorded is sealed at its next start", async () => {
  await using killed = await startProgram();
  await beginWalk(killed, { holdsAt: "Read Amélie" });
  const evidence = await stagedEvidence(killed);
  await killed.kill();
  await expectSealedAtNextStart(killed, evidence);
});

test("a program killed in the middle of a seal leaves no half bundle, and its next start makes the whole one", async () => {
  await using killed = await startProgram();
  await beginWalk(killed, { holdsAt: "Open the schedule", fails: { reason: "stuck" }, recordingBytes: 3_000_000 });
  const evidence = await stagedEvidence(killed);
  // A file with a hole in it takes no room, and is so long that the seal is still at it when the kill comes.
  const [runId = ""] = readdirSync(watchtower(killed, "staging"));
  const endless = join(watchtower(killed, "staging"), runId, "video");
  writeFileSync(endless, "");
  truncateSync(endless, 16 * 1024 ** 3);
  letGo(killed.webApp.engineHome);
  const bundles = watchtower(killed, "bundles");
  await killed.until("the seal to be under way", async () =>
    namesIn(bundles).some((name) => statSync(join(bundles, name)).size > 0),
  );
  await killed.kill();
  expect(readdirSync(bundles)).toEqual([expect.stringMatching(/\.tmp$/)]);
  truncateSync(endless, 10);
  await expectSealedAtNextStart(killed, evidence);
});
