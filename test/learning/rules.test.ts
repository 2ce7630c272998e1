import { renameSync, symlinkSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { setEngineVersion } from "../../dev/practice/engine/home.ts";
import { type EngineWishes, wish } from "../../dev/practice/engine/wishes.ts";
import { preferencesPath, readEnvelope } from "../../src/main/preferences/envelope.ts";
import { saveFromWebApp } from "../../src/main/preferences/fromWebApp.ts";
import { readAdjustments } from "../../src/main/preferences/ledgers/adjustments.ts";
import { bumpApplied } from "../../src/main/preferences/ledgers/applied.ts";
import { armTrialCompose } from "../../src/main/preferences/trials.ts";
import { ingestCuaReceipt } from "../../src/main/tasks/receipts/ingest.ts";
import { getReceiptStore } from "../../src/main/tasks/receipts/ReceiptStore.ts";
import { enqueueFleetEvent, peekFleetEvents } from "../../src/main/watchtower/fleetQueue.ts";
import { openArea, type Program, refusal, startProgram } from "../program.ts";
import { keepScreenPicture } from "../support/pictures.ts";

const clinicId = "maple-street";
const scope = { pmsId: "opendental", taskId: "read_record" };
let program: Program;
let page: Page;

const engineHome = () => program.webApp.engineHome;
const stored = () => readEnvelope().preferences;

const keepPicture = (name: string) => keepScreenPicture(program, `rules-${name}`, page);

async function typeRule(text: string, job = "Read record"): Promise<void> {
  await page.locator("#rule-job").selectOption(job);
  await page.getByLabel("New rule").fill(text);
  await page.getByRole("button", { name: "Add rule" }).click();
}

async function addRule(text: string, job?: string): Promise<string> {
  await typeRule(text, job);
  await page.locator("#rules").getByRole("cell", { name: text }).waitFor();
  return stored().find((rule) => rule.text === text)?.pref_id ?? "";
}

const press = (button: string, rule: string) =>
  page.getByRole("row", { name: rule }).getByRole("button", { name: button }).click();

/** Answers what the engine said of the rules on one chart walk. */
async function walk(wishes: EngineWishes = {}): Promise<string[]> {
  wish(engineHome(), { paceMs: 1, patientsFirst: 1, ...wishes });
  program.output = "";
  await page.evaluate(async () => {
    await window.corvaneTarnel.clearAllAdapterCaches();
    await window.corvaneTarnel.listPatients("open-dental-cua");
  });
  await program.said(/patients=1/);
  return program.output.match(/\[prefs\] (in-effect|applied):.*|(?<=\[thought\] )I'm following your rule.*/g) ?? [];
}

beforeAll(async () => {
  program = await startProgram({ holding: ["fleet's pulls"] });
  page = await program.page("main");
  // This process reads and writes the program's own files.
  vi.stubEnv("CORVANE_CUA_HOME", engineHome());
  vi.stubEnv("LOCALAPPDATA", program.home);
});
beforeEach(async () => {
  await page.evaluate(() => window.corvaneTarnel.prefsAdoptClinic("nobody"));
  await openArea(page, "Learning");
});
afterAll(() => program.stop());

it("a rule typed on the page is followed by the engine, unless it is off or for another job", async () => {
  const id = await addRule("Read the medical alerts first");
  await addRule("Skip cancelled visits");
  await addRule("Use the hygiene note type", "Write note");
  await press("Switch off", "Skip cancelled visits");
  await page.getByText("Switched off.").waitFor();
  await typeRule("Call Marie at 514-555-0199");
  await page.getByText("That looks like a patient's data.").waitFor();
  await keepPicture("learned");

  const inEffect = `[prefs] in-effect: ${id}`;
  expect(await walk()).toEqual([
    inEffect,
    "I'm following your rule: Read the medical alerts first",
    `[prefs] applied: ${id}`,
  ]);
  expect(await walk({ ignoresRules: true })).toEqual([inEffect, "[prefs] applied: none"]);
});

it("a correction is tried by one walk, and by no later one", async () => {
  armTrialCompose(scope);
  saveFromWebApp({ clinicId, ...scope, text: "Open the chart by its number", source: "typed" });
  const prefId = stored()[0]?.pref_id ?? "";
  expect(readAdjustments()[prefId]).toMatchObject({ baseline: "0.3.93", check_armed_at: expect.any(String) });
  const switchedOn = page.evaluate((which) => window.corvaneTarnel.prefsUpdate({ ...which, status: "active" }), {
    clinicId,
    prefId,
  });
  expect(await switchedOn).toEqual({ ok: false, reason: "needs_check" });
  expect(await walk()).toContain(`[prefs] applied: ${prefId}`);
  expect(await walk()).toEqual([]);
});

it("rules are changed, merged, confirmed and deleted, and go with their clinic", async () => {
  const prefId = await addRule("Alerts first");
  bumpApplied([prefId]);
  const answers = await page.evaluate(
    async (which) => {
      const tarnel = window.corvaneTarnel;
      const theirs = {
        pref_id: `ap_maple-st_${"0".repeat(24)}`,
        scope: { pms_id: "dentrix", task_id: "write_note" },
        text: "Theirs",
      };
      return [
        await tarnel.prefsUpdate({ ...which, text: "Allergies first" }),
        await tarnel.prefsMerge([theirs], which.clinicId),
        await tarnel.prefsMarkSynced(which.prefId, 2),
        await tarnel.prefsApplied(),
      ];
    },
    { clinicId, prefId },
  );
  expect(answers).toMatchObject([
    { pref: { rev: 2 } },
    { count: 2, dirty: [prefId] },
    { cleared: true },
    { applied: { [prefId]: { count: 1 } } },
  ]);
  await openArea(page, "Learning");
  await press("Delete", "Theirs");
  await page.getByText("Deleted.").waitFor();
  expect(stored()).toMatchObject([{ status: "deleted" }, { text: "Allergies first" }]);

  await page.getByLabel("Clinic", { exact: true }).selectOption("Harbour View Dental");
  await page.getByText("2 of the other clinic's rules left this computer.").waitFor();
  expect(readEnvelope()).toMatchObject({ clinic_id: "harbour-view", preferences: [] });
  await addRule("Ours");
  await page.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches("maple-street"));
  expect(readEnvelope()).toMatchObject({ clinic_id: clinicId, preferences: [] });
});

it("no run follows another clinic's rules, also when they can't be removed at the change", async () => {
  await addRule("Read the medical alerts first");
  const file = preferencesPath();
  renameSync(file, `${file}.held`);
  // It is there, and nobody can read it.
  symlinkSync(file, file);
  const change = () => page.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches("elm-court"));
  expect(await change()).toEqual({ ok: false });
  expect(await page.evaluate(() => window.corvaneTarnel.prefsList())).toEqual({ preferences: [] });
  const refused = await refusal(page, () => window.corvaneTarnel.listPatients("open-dental-cua"));
  expect(refused).toContain("another clinic's rules");
  renameSync(`${file}.held`, file);
  expect(await walk()).toEqual([]);
  expect(readEnvelope()).toMatchObject({ clinic_id: "elm-court", preferences: [] });
});

it("the page takes the fleet's events, reads receipts and shows the engine's version", async () => {
  await enqueueFleetEvent({ source: "cua_task", kind: "task_outcome", code: "replay", task_id: "sync-calendar" });
  await page.getByRole("button", { name: "Take them" }).click();
  await page.getByText("Outcome of sync-calendar: replay").waitFor();
  await page.getByText(/\d+ taken\./).waitFor();
  expect((await peekFleetEvents()).events.map(({ task_id }) => task_id)).not.toContain("sync-calendar");

  const steps = [{ step_intent: "Open the schedule", outcome: "pass" }];
  await getReceiptStore().save(ingestCuaReceipt({ task_id: "calendar_sync", terminal_outcome: "success", steps }));
  await openArea(page, "Tasks");
  await press("Show steps", "calendar_sync");
  await page.getByText("1. Open the schedule: pass").waitFor();
  await keepPicture("receipts");

  await openArea(page, "Updates");
  await page.getByText("Version 0.3.93, which came with Tarnel.").waitFor();
  await keepPicture("version");
  setEngineVersion(engineHome(), null);
  await openArea(page, "Updates");
  await page.getByText("Its version is unknown.").waitFor();
});
