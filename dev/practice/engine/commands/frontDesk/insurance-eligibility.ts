import type { CommandResult, Engine } from "../../Engine.ts";
import { runPatientTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["pat-num", "patient", "budget-s"] });

/** Reads a patient's plan and what it pays. */
export default function insuranceEligibility(engine: Engine): Promise<CommandResult> {
  return runPatientTask(engine, "insurance_eligibility", ({ insurance }) => {
    const plan = { tbl: "patplan", carrier: insurance?.carrier, member_id: insurance?.memberId };
    const benefit = { tbl: "benefit", category: "Preventive", percent: 100 };
    const rows = insurance ? [plan, benefit] : [];
    return {
      steps: [{ title: "Read the insurance", thought: "I'm reading the family's plans.", rows }],
      detail: insurance ? `Insured with ${insurance.carrier}.` : "No insurance on file.",
    };
  });
}
