// The tasks that a page may ask for, and what a person fills in for each.
import type { POPULAR_TASK_IDS } from "../../../../../../src/shared/runs/popularTasks.ts";
import { dayFromToday } from "../../../../day.ts";

export type PageTaskId = (typeof POPULAR_TASK_IDS)[number];

interface TaskOnOffer {
  name: string;
  /** By parameter: its label, and what the field holds at first. */
  fields?: Record<string, [label: string, example: string]>;
  /** Parameters that no person fills in. */
  given?: Record<string, unknown>;
}

const patient: [string, string] = ["Patient", "Amélie Tremblay"];

export const TASKS: Record<PageTaskId, TaskOnOffer> = {
  "sync-calendar": { name: "Sync the schedule", fields: { date: ["Day", "today"] }, given: { askEmptyDay: true } },
  "write-note": {
    name: "Write a note",
    fields: { patient, note: ["Note", "Called to confirm the crown seating."] },
    given: { allowWrite: true },
  },
  "chart-write": {
    name: "Chart two findings",
    fields: { patient },
    given: {
      allowWrite: true,
      plan: {
        items: [
          { id: "26-crown", sourceLabel: "a crown on 26" },
          { id: "36-filling", sourceLabel: "a filling in 36" },
        ],
      },
    },
  },
  "open-patient": { name: "Open a patient", fields: { patient } },
  "read-chart": { name: "Read a chart", fields: { patient } },
  "find-overdue": { name: "Find overdue recalls", fields: { months: ["Months", "6"] } },
  "find-condition": { name: "Search for a condition", fields: { condition: ["Condition", "filling"] } },
  "find-appointments": {
    name: "Find appointments",
    fields: { fromDate: ["From", dayFromToday(1)], toDate: ["To", dayFromToday(14)] },
  },
  "insurance-eligibility": { name: "Read the insurance", fields: { patient } },
  "ledger-read": { name: "Read an account", fields: { patient } },
  "claim-status": { name: "Check the claims" },
  "run-skill": { name: "Run a taught workflow", fields: { skillTaskId: ["Workflow", "read_record"] } },
  "do-task": {
    name: "Do something else",
    fields: { name: ["Name", "Print the day sheet"], goal: ["Goal", "Print today's day sheet for the front desk."] },
  },
};
