import { expect, it } from "vitest";
import { coreJobFor } from "./coreJobs.ts";

it.each([
  [" import-todays-charts ", {}, "read_record", "Chart sync — your version"],
  ["write-note", { skillTaskId: "other" }, "write_note", "Note writing — your version"],
  ["run-skill", { skillTaskId: "recall_list", name: "Recalls" }, "recall_list", "This workflow"],
  ["do-task", { skillTaskId: "recall_list", name: " Recalls " }, "recall_list", "Recalls"],
  ["do-task", { skillTaskId: "../recall" }, undefined, undefined],
  ["constructor", {}, undefined, undefined],
  [null, {}, undefined, undefined],
])("corrections of %s %o are filed under %s", (taskId, params, plannerTaskId, name) => {
  const job = coreJobFor(taskId, params);
  expect([job?.plannerTaskId, job?.yourVersionName]).toEqual([plannerTaskId, name]);
});
