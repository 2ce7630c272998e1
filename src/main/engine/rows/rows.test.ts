/*
 * Checks how rows written by the engine are parsed, given a patient id, tidied, filtered and
 * counted. Most cases are tables of literal input beside the expected result, and the last ones
 * put rows through to the import announcement. Nothing is shared between cases, so they can run in
 * any order.
 */
import { describe, expect, it } from "vitest";
import { parseEngineRows } from "./engineRow.ts";
import { buildImportAnnouncement } from "./importAnnouncement.ts";
import { normalizeCuaLedgerRows } from "./ledgerRows.ts";
import { calendarRowPmsId } from "./schedule/calendarRows.ts";
import { isPatientRow } from "./schedule/patientRows.ts";

describe("the patient id of a schedule row", () => {
  // An empty string means no id. A blank `pms_patient_id` isn't made up for by `pms_id`, though
  // `pms_id` alone is taken. An id that only repeats the patient's name, in whatever case, is
  // refused, and so are 65 digits, a list and the usual words for nothing.
  it.each([
    [{ identity_captured_via: " DOM ", pms_patient_id: "1234" }, ""],
    [{ pms_patient_id: "", pms_id: 77 }, ""],
    [{ pms_id: 77 }, "77"],
    [{ patient_id: "JANE DOE", patient_name: "Jane Doe" }, ""],
    [{ patient_id: "9".repeat(65) }, ""],
    [{ patient_id: ["12"] }, ""],
    ...["N/A", " - ", "None", "null"].map((pms_patient_id): [object, string] => [{ pms_patient_id }, ""]),
    [null, ""],
  ])("of %o is '%s'", (row, id) => expect(calendarRowPmsId(row)).toBe(id));
});

it("an id of nineteen digits keeps them all, also where the engine wrote it as a number", () => {
  // The id is above the largest integer that a JavaScript number holds exactly, so plain JSON
  // parsing would change its last digits. The rows also bring a CRLF, a byte order mark before the
  // second object and a line that isn't JSON.
  const rows = '{"PatNum": 1234567890123456789, "fee": 12.5}\r\n\uFEFF{"pms_id": 77}\nno row\n';
  expect(parseEngineRows(rows)).toEqual([{ PatNum: "1234567890123456789", fee: 12.5 }, { pms_id: 77 }]);
});

describe("ledger rows", () => {
  it("are kept by their kind, and the others counted", () => {
    // Null and the array are malformed, and the empty object has no `tbl`: 2 + 1 + 1 makes the
    // four dropped.
    expect(normalizeCuaLedgerRows([null, [], { tbl: "Patient" }, {}])).toEqual({
      rows: [],
      dropped: 4,
      tbls: {},
      droppedTbls: { "(malformed)": 2, patient: 1, "(missing)": 1 },
    });
  });

  it("come out tidied", () => {
    // `TBL` and " tbl " tidy to the same key, and the first one wins.
    const row = { TBL: " Claim ", amount: " 12.50 ", status: "—", note: {}, panel: " ", " tbl ": "benefit" };
    const { rows, tbls } = normalizeCuaLedgerRows([row]);
    expect(rows).toEqual([{ tbl: "claim", amount: "12.50", status: null }]);
    expect(tbls).toEqual({ claim: 1 });
  });
});

describe("rows that name a patient", () => {
  it.each([
    "No patient assigned",
    "Non assigné",
    "— lunch",
    "Closed",
    "The clinic  closed - snow",
    "Bureau fermé",
    "Fermé (tempête)",
    "Blocked time",
    "Block-out",
    "Lunch - all",
    "Stat holiday",
    "Lunch break",
    "Staff meeting",
    "CONGÉ",
    "Jour férié",
    "Ferie",
    "Fermé",
    "Dîner".normalize("NFD"),
    "Pause",
    "PAUSE DINER",
    "Réunion (équipe)",
    "Réunion d'équipe",
    "Vacances - Dre Roy",
    "Christmas Day!",
    " ",
  ])("do not include '%s'", (patient_name) => expect(isPatientRow({ patient_name })).toBe(false));

  // These begin with a word for a closure or a break, or hold one, and must still count, or real
  // patients would be lost from the import.
  it.each([
    "Closedown Jane",
    "Lunchbox Co",
    "Meeting room 2",
    "Pause, Léa",
    "Holiday-Smith Ann",
    "Noël Tremblay",
    "Dîner, Ève",
    "Fermette Jean",
  ])("include '%s'", (patient_name) => expect(isPatientRow({ patient_name })).toBe(true));

  it("are counted in the announcement, which is finished only for a whole run", () => {
    // Only Jane Doe counts as a patient row: lunch is a break, and the `appt_identity` row is no
    // appointment. `count` is the cached 2, not the three rows.
    const rows = [{ patient_name: "Jane Doe" }, { patient_name: "Lunch" }, { tbl: "appt_identity", patient_name: "X" }];
    const run = { rows, cachedCount: 2, success: true, cancelled: false, runDate: "2026-01-05" };
    expect(buildImportAnnouncement({ ...run, partial: false })).toEqual({
      count: 2,
      partial: false,
      finished: true,
      day: "2026-01-05",
      patientRows: 1,
    });
    expect(buildImportAnnouncement({ ...run, partial: true })).toMatchObject({ partial: true, finished: false });
  });
});
