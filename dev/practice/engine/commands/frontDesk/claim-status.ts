import { PATIENTS } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { fullName, runTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({
  takes: ["days-old-min", "days-old-max", "budget-s"],
  switches: ["include-preauths", "no-include-preauths"],
});

/** Lists the claims that are still out: one for each insured patient, each a month older than the last. */
export default function claimStatus(engine: Engine): Promise<CommandResult> {
  const { "days-old-min": youngest = "0", "days-old-max": oldest = "9999" } = engine.flags;
  const rows = PATIENTS.filter(({ insurance }) => insurance)
    .map((one, at) => ({
      tbl: "claim",
      patient_name: fullName(one),
      carrier: one.insurance?.carrier,
      days_old: 10 + at * 30,
    }))
    .filter(({ days_old }) => days_old >= Number(youngest) && days_old <= Number(oldest));
  return runTask(engine, {
    job: "claim_status",
    steps: [
      { title: "Open the outstanding claims", thought: "I'm opening the report." },
      { title: "Read the claims", thought: "I'm reading its rows.", rows },
    ],
    detail: `${rows.length} claims are out.`,
  });
}
