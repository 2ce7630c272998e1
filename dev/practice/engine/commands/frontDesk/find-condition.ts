import { VISITS } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { calendarRow } from "../../pms/scheduleRows.ts";
import { runTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["condition"] });

/** Lists those who come, or came, for something of that name. */
export default function findCondition(engine: Engine): Promise<CommandResult> {
  const { condition = "" } = engine.flags;
  const rows = VISITS.filter(({ procedure }) => procedure.toLowerCase().includes(condition.toLowerCase()))
    .map(calendarRow)
    .map(({ patient_name, reason, date }) => ({ patient_name, condition: reason, date }));
  return runTask(engine, {
    job: "find_condition",
    steps: [
      { title: "Open the search", thought: `I'm searching for "${condition}".` },
      { title: "Read what was found", thought: "I'm reading its rows.", rows },
    ],
    detail: `${rows.length} found.`,
  });
}
