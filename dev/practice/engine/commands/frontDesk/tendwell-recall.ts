import { writeFileSync } from "node:fs";
import { dayFromToday, PATIENTS } from "../../../day.ts";
import type { Call } from "../../call.ts";
import type { CommandResult, Engine } from "../../Engine.ts";

export const call: Call = { needs: ["pms", "pms-version", "output"], takes: ["focus-hwnd"], onScreen: true };

const ROWS_ON_ONE_SCREEN = 3;

/** Reads the recall list as its grid shows it. A partial read stops at the end of the first screen. */
export default async function tendwellRecall(engine: Engine): Promise<CommandResult> {
  const { fails, partial } = engine.wishes;
  await engine.think("Opening the recall list.");
  await engine.click();
  if (fails) {
    engine.say(`[recall] ERROR: ${fails.reason}`);
    return { success: false };
  }
  const due = PATIENTS.filter(({ status }) => status === "active").map(({ firstName, lastName }, at) => ({
    patient_name: `${lastName}, ${firstName}`,
    due_date: dayFromToday(20 * at - 60),
    recall_type: at % 3 === 1 ? "Perio" : "Prophy",
  }));
  const rows = partial ? due.slice(0, ROWS_ON_ONE_SCREEN) : due;
  if (partial) engine.say("[recall] WARNING: the grid scrolls on, the list is TRUNCATED");
  writeFileSync(engine.flags.output ?? "", rows.map((row) => `${JSON.stringify(row)}\n`).join(""));
  return { success: true, rows_count: rows.length };
}
