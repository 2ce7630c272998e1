import { dayFromToday, PATIENTS, VISITS } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { fullName, runTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["months"] });

/** Lists those who have no visit coming. */
export default function findOverdue(engine: Engine): Promise<CommandResult> {
  const months = Number(engine.flags.months);
  const rows = PATIENTS.filter(({ id }) => !VISITS.some(({ patient, day }) => patient === id && day >= 0)).map(
    (patient) => ({ patient_name: fullName(patient), due_date: dayFromToday(-31 * months), phone: patient.phone }),
  );
  return runTask(engine, {
    job: "find_overdue",
    steps: [
      { title: "Open the recall list", thought: `I'm looking for recalls that are ${months} months overdue.` },
      { title: "Read the list", thought: "I'm reading its rows.", rows },
    ],
    detail: `${rows.length} overdue.`,
  });
}
