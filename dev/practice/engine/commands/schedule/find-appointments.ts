/*
 * Turns a span of days into calendar rows and plays the making of a report that shows them. The
 * rows are ready before the task starts, so that its closing detail can count them.
 */
import { dayFromToday } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { calendarRow, visitsBetween } from "../../pms/scheduleRows.ts";
import { runTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["from-date", "to-date"] });

/** Lists the appointments from one day to another. */
export default function findAppointments(engine: Engine): Promise<CommandResult> {
  // A start alone means that one day; an end alone means today up to that end.
  const { "from-date": from = dayFromToday(0), "to-date": to = from } = engine.flags;
  const rows = visitsBetween(from, to).map(calendarRow);
  return runTask(engine, {
    job: "find_appointments",
    steps: [
      { title: "Open the appointment report", thought: `I'm asking for ${from} to ${to}.` },
      { title: "Read the report", thought: "I'm reading its rows.", rows },
    ],
    detail: `${rows.length} appointments found.`,
  });
}
