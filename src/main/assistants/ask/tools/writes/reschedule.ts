import { readTimestamp } from "../../../../adapters/openDental/booking/appointments.ts";
import { adapterRegistry } from "../../../../adapters/registry.ts";
import { extractTime, formatIsoDate } from "../../../approvals/datesAndTimes.ts";
import { localTimestamp } from "../localTime.ts";
import { answered, requiredText, type Tool } from "../tool.ts";
import { DECLINED, failUnsure, isApproved } from "./approval.ts";

const MOVE_ON_SCREEN =
  "This connection cannot move appointments directly. Call run_pms_workflow with writes true, the patient's name and birth date, the appointment's current date and time and the new one, and the on-screen agent will move it. Never tell the user to do it themselves.";

export const runRescheduleAppointment: Tool = async (input, ctx) => {
  const externalId = requiredText(input, "appointment_external_id");
  const newStartsAt = requiredText(input, "new_starts_at");
  // Read as the adapter will read it, so that the card shows the time that is written.
  const start = readTimestamp(newStartsAt);
  if (!start) throw new Error("new_starts_at must be a parseable timestamp");
  const adapter = adapterRegistry.get(ctx.adapterId);
  if (!adapter.updateAppointment) throw new Error(MOVE_ON_SCREEN);

  const [day = "", time = ""] = localTimestamp(start).split("T");
  const approved = await isApproved(ctx, {
    toolName: "reschedule_appointment",
    input: { appointment_external_id: externalId, new_starts_at: newStartsAt },
    reason: `Reschedule appointment #${externalId} to ${start.toLocaleString()}`,
    rows: { Appointment: `#${externalId}`, "New time": `${formatIsoDate(day)}, ${extractTime(time)}` },
  });
  if (!approved) return answered(DECLINED);

  const move = await adapter.updateAppointment({ externalId, newStartsAt });
  if (!move.ok) return move.unsure ? failUnsure(ctx, move.error) : answered({ applied: false, error: move.error });
  ctx.onWrite();
  return answered({ applied: true, externalId: move.externalId });
};
