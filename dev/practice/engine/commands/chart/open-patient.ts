import type { CommandResult, Engine } from "../../Engine.ts";
import { fullName, runPatientTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["patient"] });

/** Leaves a patient's chart on screen. */
export default function openPatient(engine: Engine): Promise<CommandResult> {
  return runPatientTask(engine, "open_patient", (patient) => ({
    steps: [{ title: "Show the chart", thought: "I'm switching to the chart." }],
    detail: `${fullName(patient)}'s chart is open.`,
  }));
}
