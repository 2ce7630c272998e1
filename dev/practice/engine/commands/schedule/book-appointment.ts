/*
 * Plays the booking of an appointment and, when it is meant for real, keeps it as a change that
 * later commands can count. A wished failure ends it after the first click, before anything is
 * entered.
 */
import { dayFromToday, VISITS } from "../../../day.ts";
import type { Call } from "../../call.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { changesInPms, keepChange } from "../../pms/changes.ts";

export const call: Call = {
  needs: ["pms", "pms-version", "patient-id", "patient-name", "time", "procedure"],
  takes: ["provider", "appt-date", "columns", "idempotency-key", "focus-hwnd"],
  switches: ["real"],
  onScreen: true,
};

/** Books one appointment on the schedule: today, unless it is told a day. It only rehearses unless it hears twice that it is meant. */
export default async function bookAppointment(engine: Engine): Promise<CommandResult> {
  const { time, provider, procedure, real, "patient-id": patientId, "patient-name": patientName } = engine.flags;
  const date = engine.flags["appt-date"] ?? dayFromToday(0);
  await engine.think(`Looking for ${time} on the schedule${provider ? ` of ${provider}` : ""}.`);
  await engine.click();
  if (engine.wishes.fails) return { success: false, detail: engine.wishes.fails.reason };
  await engine.think(`Entering ${patientName || "the patient"}.`);
  await engine.click();
  // Booking takes the real switch, no stub setting, and CORVANE_DRY_RUN set to exactly "false". If
  // that variable is unset, it rehearses.
  const rehearses = !real || process.env.CORVANE_CUA_STUB === "1" || process.env.CORVANE_DRY_RUN !== "false";
  if (rehearses) return { success: true, detail: "Dry run: nothing was booked." };
  // Numbers on from the highest visit id, plus one for each change already kept: with a highest id
  // of 40 and two changes, this is 43.
  const apptId = String(Math.max(...VISITS.map(({ id }) => id)) + 1 + changesInPms().length);
  keepChange({ kind: "booking", apptId, patientId, patientName, date, time, provider, procedure });
  return { success: true, detail: `Booked on ${date} at ${time}.`, apptId };
}
