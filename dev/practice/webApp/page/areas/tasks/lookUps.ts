import { byId } from "../../../../../../src/pages/shared/page.ts";
import { dayFromToday } from "../../../../day.ts";
import type { Area } from "../../Area.ts";
import { onPress, onSubmit, row, say, tarnel } from "../../parts.ts";
import { chosenSoftware } from "../../software.ts";

/** What the web app reads without following a run: open times, recalls, a patient's record. */
export function lookUps(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Look up</h2>
      <button id="open-times" type="button">Tomorrow's open times</button>
      <button id="recalls" type="button">Recalls</button>
    </div>
    <form id="look-up-record">
      <label class="wide">Number or name <input name="who" value="101" required autocomplete="off" /></label>
      <button type="submit">Read the record</button>
    </form>
    <p id="look-up-status" role="status"></p>
    <table id="looked-up" hidden><tbody></tbody></table>`);
  onPress(byId("open-times"), status(), readOpenTimes);
  onPress(byId("recalls"), status(), readRecalls);
  onSubmit(byId("look-up-record"), status(), ({ who = "" }) => readRecord(who));
}

const status = () => byId("look-up-status");

async function readOpenTimes(): Promise<void> {
  show("Reading…");
  const { success, detail, slots } = await tarnel.readAvailability(chosenSoftware(), { onDate: dayFromToday(1) });
  if (!success) throw new Error(detail);
  show(
    `${slots.length} open times tomorrow.`,
    slots.map(({ time, providerName = "" }) => [time, providerName]),
  );
}

async function readRecalls(): Promise<void> {
  show("Reading…");
  const { rows, capped, error } = await tarnel.getTendwellRiskRows(chosenSoftware());
  if (error) throw new Error(error);
  const cells = rows.map(({ firstName, lastName, recall }) => [
    `${firstName} ${lastName}`,
    recall?.dueDate ?? "–",
    recall?.typeDescription ?? "–",
  ]);
  show(`${rows.length} recalls${capped ? ", and the list goes on" : ""}.`, cells);
}

async function readRecord(who: string): Promise<void> {
  show("Reading…");
  const { identity, sections, partialNote = "" } = await tarnel.getPatientRecord(chosenSoftware(), who);
  if (!identity.displayName && partialNote) throw new Error(partialNote);
  const known = identity.tier === "name-only" ? "found by name alone" : `number ${identity.keys[0]?.value}`;
  const cells = sections.dental?.procedures.map(({ procDate, descript, note }) => [
    procDate ?? "–",
    descript,
    note ?? "",
  ]);
  show(`${identity.displayName}, ${known}. ${partialNote}`, cells);
}

function show(text: string, rows: string[][] = []): void {
  const table = byId<HTMLTableElement>("looked-up");
  table.tBodies[0]?.replaceChildren(...rows.map((cells) => row(...cells)));
  table.hidden = rows.length === 0;
  say(status(), text);
}
