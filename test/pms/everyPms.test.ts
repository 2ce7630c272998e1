import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { SoftwareName } from "../../dev/practice/desktop/software.ts";
import { learnCatalogue } from "../../dev/practice/engine/home.ts";
import { wish } from "../../dev/practice/engine/wishes.ts";
import { openArea, type Program, startProgram } from "../program.ts";
import { everythingIsBack, makeTrouble } from "../support/onScreen.ts";
import { keepScreenPicture } from "../support/pictures.ts";

let program: Program;
let webApp: Page;

const click = (name: string) => webApp.getByRole("button", { name }).click();
const says = (id: string, words: string) => webApp.locator(`#${id}`).getByText(words).waitFor();

/** On the desk, as a person would. */
async function openOnly(wanted: SoftwareName | null): Promise<void> {
  for (const name of Object.keys((await program.desk()).software) as SoftwareName[]) {
    await program.order({ software: { name, open: name === wanted } });
  }
}

async function readOwensRecord(): Promise<void> {
  await webApp.getByRole("row", { name: "Owen Whitford" }).getByRole("button").click();
  await webApp.locator("#record-card").waitFor();
}

beforeAll(async () => {
  const home = mkdtempSync(join(tmpdir(), "tarnel-"));
  learnCatalogue(join(home, "engine"));
  wish(join(home, "engine"), { paceMs: 1 });
  program = await startProgram({ home });
  webApp = await program.page("main");
  await openArea(webApp, "Records");
});
afterAll(() => program.stop());

it("says why nothing was found", async () => {
  await openOnly("SoftDent");
  await click("Look again");
  await says("detected", "Tarnel doesn't serve what is open: SoftDent.");
});

it.each<[SoftwareName, string, string]>([
  ["Medesync", "medesync-cua", "pms-id-dom"],
  ["ClearDent", "cleardent", "pms-id-dom"],
  ["MaxiDent", "maxident", "appt-provenance"],
  ["AbelDent", "abeldent", "appt-provenance"],
  ["Tracker", "tracker", "appt-provenance"],
])("finds %s, syncs its day, looks everyone up and reads a record", async (name, adapterId, tier) => {
  await openOnly(name);
  await click("Sync the day");
  await says("detected", name);
  await says("events", `10 patients imported from ${adapterId}`);
  await says("synced", "10 visits today.");
  await click("Look everyone up");
  await says("synced", "10 names looked up.");
  await readOwensRecord();
  await says("record-tier", `Identity "${tier}"`);
  const rows = await webApp.locator("#record-rows").innerText();
  expect([rows.includes("Root canal"), /Tooth 26.*Pockets 16/s.test(rows)]).toEqual([true, name === "Tracker"]);
  await everythingIsBack(program);
  await keepScreenPicture(program, `records-${adapterId}`, webApp);
});

it.each([
  ["The pane shows another patient", "echo-mismatch", /^This may be another patient's record/],
  ["The chart is found by search", "not-appointment", /^$/],
])("%s: the record is only as sure as the name that was asked for", async (trouble, why, note) => {
  await makeTrouble(webApp, trouble);
  await readOwensRecord();
  await says("record-tier", `Identity "name-dob": by name and birth date. The pane was not used: ${why}.`);
  await says("record-name", "Owen Whitford, born 1957-11-02");
  expect(await webApp.locator("#record-note").innerText()).toMatch(note);
  await keepScreenPicture(program, `records-${why}`, webApp);
  expect(program.output.match(/^\[record\].*/gm)?.join()).not.toMatch(/Owen|Whitford|Tremblay|1957-/);
});
