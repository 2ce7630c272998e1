import { expect, it } from "vitest";
import type { PopularTaskId } from "../../../../shared/runs/popularTasks.ts";
import { buildArgs } from "./buildArgs.ts";
import { chartReadSurname, chartReadTaskLabel } from "./chartScope.ts";
import { gateParams } from "./gates.ts";
import type { TaskParams } from "./params.ts";

const pms = { pmsId: "opendental", pmsVersion: "24.4" };
const ownFlags = (taskId: PopularTaskId, params: TaskParams) =>
  buildArgs({ ...pms, taskId, params }, null, null)
    .slice(5, -1)
    .join("|");

it("begins with the task and ends with the window, when that is a number", () => {
  expect(buildArgs({ ...pms, taskId: "sync-calendar" }, "rows.jsonl", "-123").join(" ")).toBe(
    "sync-calendar --pms opendental --pms-version 24.4 --output rows.jsonl --date today --budget-s 480 --skills --focus-hwnd -123",
  );
  expect(buildArgs({ ...pms, taskId: "open-patient" }, null, "0x1A").at(-1)).toBe("--skills");
});

it.each<[PopularTaskId, TaskParams, string]>([
  ["find-overdue", { months: 0 }, "--months|0"],
  ["find-overdue", { months: true }, "--months|6"],
  ["ledger-read", { budgetS: 0.3, patNum: 7 }, "--pat-num|7|--budget-s|60"],
  ["ledger-read", { budgetS: 5000, patient: ["Ann"] }, "--budget-s|780"],
  ["claim-status", { budgetS: "abc", includePreauths: "true", daysOldMin: -1 }, "--budget-s|600"],
  ["claim-status", { budgetS: "120", includePreauths: false }, "--no-include-preauths|--budget-s|120"],
  ["identity-enrich", { patients: ["Ann Lee", "", 42, null] }, "--patient|Ann Lee|--patient|42"],
  ["write-note", { visitDate: "2024-02-30", visitTime: "9:30 a.m.", allowWrite: "true" }, "--visit-time|9:30 a.m."],
  [
    "write-note",
    { visitDate: "2024-02-29", visitTime: "13:00 PM", allowWrite: true },
    "--visit-date|2024-02-29|--allow-write",
  ],
  ["write-note", { patient: "Ann Lee", note: "-hx of pain" }, "--patient|Ann Lee|--note=-hx of pain"],
  ["run-skill", { skillTaskId: "../other", allowWrite: 1 }, ""],
  ["do-task", { goal: "g".repeat(700), name: Number.NaN }, `--goal|${"g".repeat(600)}`],
  [
    "read-chart",
    { chartScope: { odontograms: 5, perioExams: "4", notesYears: 2.5 } },
    "--odontograms|1|--perio-exams|4|--notes-years|2",
  ],
])("%s takes what it can use of %j", (taskId, params, flags) => {
  expect(ownFlags(taskId, params)).toBe(flags);
});

it.each<[PopularTaskId, string, TaskParams, string]>([
  ["read-record", "0.3.93", { appointmentTime: "9:00", chartScope: false }, "--appt-time|9:00"],
  ["read-record", "0.3.92", { appointmentTime: "9:00" }, "--odontograms|1|--perio-exams|3|--notes-years|2"],
  ["read-record", "0.3.91", { appointmentTime: "9:00", chartScope: true }, ""],
  ["write-note", "0.3.82", { visitTime: "9:00" }, "--visit-time|9:00"],
  ["write-note", "0.3.81", { visitTime: "9:00", visitDate: "2024-01-01" }, ""],
])("%s tells engine %s only what it understands", (taskId, running, params, flags) => {
  const gated = gateParams(taskId, params, (minimum) => running >= minimum);
  expect(ownFlags(taskId, gated)).toBe(flags);
});

it("names a chart read by the patient's surname, where there is one", () => {
  const labels = ["Mrs. Jane Doe", "Doe, Jane (new)", "Dr.", "J. Lee 2nd", "O'Brien,", "Émile Côté."];
  expect(labels.map(chartReadSurname)).toEqual(["Doe", "Doe", null, null, "O'Brien", "Côté"]);
  const params = { patient: "Jane Doe", chartScope: { notesYears: 7 } };
  expect(chartReadTaskLabel("read-chart", params, { withName: true })).toBe("reading Doe's chart (last 7 years)");
  expect(chartReadTaskLabel("read-chart", params)).toBe("reading a patient's chart (last 7 years)");
  expect(chartReadTaskLabel("read-chart", { patient: "Jane Doe" })).toBeNull();
});
