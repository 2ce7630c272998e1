import { dayFromToday, VISITS } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { runPatientTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["pat-num", "patient", "budget-s"] });

/** Reads a patient's account. Like a real screen, it gives a row that is no part of it too. */
export default function ledgerRead(engine: Engine): Promise<CommandResult> {
  return runPatientTask(engine, "ledger_read", ({ id }) => {
    const charges = VISITS.filter(({ patient, day }) => patient === id && day <= 0).map((visit) => ({
      tbl: "transaction",
      date: dayFromToday(visit.day),
      description: visit.procedure,
      amount: visit.minutes * 4,
    }));
    const balance = { tbl: "balance", amount: charges.reduce((sum, { amount }) => sum + amount, 0) };
    const rows = [{ tbl: "heading", text: "Patient Account" }, ...charges, balance];
    return {
      steps: [{ title: "Read the account", thought: "I'm going down the ledger.", rows }],
      detail: "The account was read.",
    };
  });
}
