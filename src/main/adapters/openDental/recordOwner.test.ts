import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { addRow, testPractice } from "../../../../dev/practice/database/testPractice.ts";
import { updateAppointment } from "./booking/appointments.ts";
import { ensurePatient } from "./booking/ensurePatient.ts";
import { pushOdontogram } from "./charting/pushOdontogram.ts";
import { type Database, openDatabase } from "./connection/database.ts";
import { pushNote } from "./notes/pushNote.ts";
import { getPatientRecord } from "./reads/chart.ts";
import { refuseMerged } from "./recordOwner.ts";

let practice: Database;

beforeAll(async () => {
  practice = openDatabase(await testPractice());
});
beforeEach(async () => {
  await practice.change("DELETE FROM patientlink", []);
  await practice.change("UPDATE patient SET PatStatus = 3 WHERE PatNum = 103", []);
});
afterAll(() => practice.close());

/** As "103 into 105", the earlier ones first. */
const merge = async (...mergers: string[]) => {
  for (const [hour, merger] of mergers.entries()) {
    const [PatNumFrom = "", PatNumTo = ""] = merger.split(" into ");
    const time = { DateTimeLink: `2026-05-04 1${hour}:00:00` };
    await addRow(practice, "patientlink", { PatNumFrom, PatNumTo, LinkType: 1, ...time });
  }
};
const visit = { encounterDate: "2026-05-05", source: { adapterId: "open-dental" } } as const;
const priya = { firstName: "Priya", lastName: "Raman", birthdate: "1991-07-25" };
const said = ({ message }: Error) => ({ error: message });
const error = "The chart of patient 103 was merged into that of patient 105. Use that one.";

it.each([
  ["a note", () => pushNote(practice, "103", { ...visit, body: "Seen." })],
  ["a chart", () => pushOdontogram(practice, "103", { ...visit, notation: "Universal", data: "{}" })],
  ["a booking", () => ensurePatient(practice, priya).catch(said)],
  ["a move", () => updateAppointment(practice, { externalId: "205", newStartsAt: "2033-05-05T09:00" })],
])("%s for a chart that was merged names the one to use", async (_, write) => {
  await merge("103 into 105");
  expect(await write()).toMatchObject({ error });
});

it("a chart that was merged reads as unread, not as a mouth without treatments", async () => {
  await merge("103 into 105");
  const { partialNote, sections } = await getPatientRecord(practice, "103");
  expect(partialNote).toBe(error);
  const unread = { procedures: false, toothInitials: false, perio: false, procNotes: false };
  expect(sections.dental?.available).toEqual(unread);
});

it.each([
  [["103 into 105", "105 into 103"], "none"],
  [["104 into 103", "103 into 105"], "105"],
  [["103 into 105", "105 into 103", "103 into 106"], "106"],
])("of an archived chart the last merger holds: %j names %s", async (mergers, chartToUse) => {
  // Another kind of link: a copy of the chart.
  const copied = { PatNumFrom: 103, PatNumTo: 107, LinkType: 2, DateTimeLink: "2026-06-01 09:00:00" };
  await addRow(practice, "patientlink", copied);
  await merge(...mergers);
  const named = () =>
    refuseMerged(practice, "103").then(
      () => "none",
      (error) => error.message.match(/\d+(?=\. Use)/)[0],
    );
  expect(await named()).toBe(chartToUse);
  await practice.change("UPDATE patient SET PatStatus = 0 WHERE PatNum = 103", []);
  expect(await named()).toBe("none");
});
