import type { CommandResult, Engine } from "../Engine.ts";
import { findPatient, runTask, taskCall } from "../popularTask.ts";

export const call = taskCall({ repeats: ["patient"], takes: ["max-patients"] });

/** Looks each name up, for the patient's number and birth date. */
export default function identityEnrich(engine: Engine): Promise<CommandResult> {
  const names = (engine.flags.patient?.split("\n") ?? []).slice(0, Number(engine.flags["max-patients"] ?? 20));
  return runTask(engine, {
    job: "identity_enrich",
    steps: names.map((name) => {
      const patient = findPatient(name);
      const row = { patient_name: name, pms_patient_id: patient && String(patient.id), dob: patient?.dateOfBirth };
      return { title: `Look up ${name}`, thought: "I'm searching by name.", rows: [row] };
    }),
    detail: `${names.length} names looked up.`,
  });
}
