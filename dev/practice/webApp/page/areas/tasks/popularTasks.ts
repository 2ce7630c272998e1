import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { Area } from "../../Area.ts";
import { element, onSubmit, row, say, tarnel } from "../../parts.ts";
import { chosenSoftware } from "../../software.ts";
import { followRun } from "./followRun.ts";
import { type PageTaskId, TASKS } from "./taskList.ts";

/** The agent's daily work: pick a task, watch it, and see what it brought. */
export function popularTasks(area: Area): void {
  area.section(`
    <h2>Ask the agent</h2>
    <form id="task">
      <label>Task <select id="task-choice" name="taskId"></select></label>
      <button type="submit" class="primary">Run the task</button>
    </form>
    <p id="task-status" role="status"></p>
    <table id="task-rows" hidden><tbody></tbody></table>`);
  area.troubleInNextRun("The task fails", { fails: { reason: "The Save button couldn't be found." } });
  area.troubleInNextRun("The agent asks", {
    asks: { question: "Which columns should I read?", options: ["All columns", "Only Dr. Gagnon's"], topic: "scope" },
  });
  area.troubleInNextRun("The day is empty", { day: "empty" });
  area.troubleInNextRun("Another day is showing", { day: "wrong day" });

  const choice = byId<HTMLSelectElement>("task-choice");
  choice.append(...Object.entries(TASKS).map(([id, { name }]) => new Option(name, id)));
  choice.addEventListener("change", () => showFields(choice));
  showFields(choice);
  onSubmit(byId("task"), byId("task-status"), ({ taskId, ...typed }) => runTask(taskId as PageTaskId, typed));
}

function showFields(choice: HTMLSelectElement): void {
  for (const field of byId("task").querySelectorAll(".wide")) field.remove();
  const fields = Object.entries(TASKS[choice.value as PageTaskId].fields ?? {}).map(([name, [label, value]]) => {
    const input = Object.assign(element("input"), { name, value, autocomplete: "off" });
    return Object.assign(element("label", `${label} `, input), { className: "wide" });
  });
  choice.parentElement?.after(...fields);
}

/** After an empty day it goes on as the person has chosen. */
async function runTask(taskId: PageTaskId, typed: Record<string, string>): Promise<void> {
  const status = byId("task-status");
  const params = { ...typed, ...TASKS[taskId].given };
  showRows([]);
  const result = await followRun(status, (runId) => tarnel.runCuaPopularTask(chosenSoftware(), taskId, params, runId));
  const { success, detail, cancelled, rows = [], emptyDayChoice: next } = result;
  if (next?.kind === "day") return runTask(taskId, { date: next.date });
  if (next?.kind === "retry") return runTask(taskId, typed);
  say(status, cancelled ? "The task was stopped." : detail, !success);
  showRows(success ? rows : []);
}

/** Rows of one task may be of many kinds, so each is shown by its first values. */
function showRows(rows: Record<string, unknown>[]): void {
  const table = byId<HTMLTableElement>("task-rows");
  table.tBodies[0]?.replaceChildren(...rows.map((fields) => row(...Object.values(fields).slice(0, 5).map(String))));
  table.hidden = rows.length === 0;
}
