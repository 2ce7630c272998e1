import { VISITS } from "../../day.ts";
import type { CommandResult, Engine } from "../Engine.ts";

/** Books one appointment on the schedule, unless somebody has that time already. */
export default async function bookAppointment(engine: Engine): Promise<CommandResult> {
  const { time = "", "patient-name": name = "", provider } = engine.flags;
  await engine.think(`Looking for ${time} on the schedule${provider ? ` of ${provider}` : ""}.`);
  await engine.click();
  if (engine.wishes.fails) return { success: false, detail: engine.wishes.fails.reason };
  await engine.think(`Entering ${name || "the patient"}.`);
  await engine.click();
  return { success: true, detail: `Booked at ${time}.`, apptId: String(Math.max(...VISITS.map(({ id }) => id)) + 1) };
}
