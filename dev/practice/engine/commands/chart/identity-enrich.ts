import type { PracticePatient } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { findPatient, runTask, showsPatientNumbers, taskCall } from "../../popularTask.ts";

export const call = taskCall({ repeats: ["patient"], takes: ["max-patients"] });

/** Looks each name up, for the patient's birth date, and number where the practice software shows one. */
export default function identityEnrich(engine: Engine): Promise<CommandResult> {
  const names = (engine.flags.patient?.split("\n") ?? []).slice(0, Number(engine.flags["max-patients"] ?? 20));
  const rowOf = (name: string, { id, dateOfBirth: dob }: Partial<PracticePatient> = {}) => ({
    name,
    dob,
    ...(id && showsPatientNumbers(engine) && { pms_id: id, captured_via: "dom" }),
  });
  return runTask(engine, {
    job: "identity_enrich",
    steps: names.map((name) => ({
      title: `Look up ${name}`,
      thought: "I'm searching by name.",
      rows: [rowOf(name, findPatient(name)), ...(name === engine.wishes.namesakeOf ? [rowOf(name, NAMESAKE)] : [])],
    })),
    detail: `${names.length} names looked up.`,
  });
}

const NAMESAKE = { id: 112, dateOfBirth: "1939-06-17" };
