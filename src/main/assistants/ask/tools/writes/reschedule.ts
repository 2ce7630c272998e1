import type { Appointment } from "../../../../../shared/records/schedule.ts";
import { readTimestamp } from "../../../../adapters/openDental/booking/appointments.ts";
import { directDbWritesAllowed } from "../../../../adapters/openDental/directDb.ts";
import { adapterRegistry } from "../../../../adapters/registry.ts";
import { extractTime, formatIsoDate } from "../../../approvals/datesAndTimes.ts";
import { localTimestamp } from "../localTime.ts";
import { answered, requiredText, type Tool } from "../tool.ts";
import { DECLINED, failUnsure, onceApproved } from "./approval.ts";

const MOVE_ON_SCREEN =
  "This connection cannot move appointments directly. Call run_pms_workflow with writes true, the patient's name and birth date, the appointment's current date and time and the new one, and the on-screen agent will move it. Never tell the user to do it themselves.";

export const runRescheduleAppointment: Tool = async (input, ctx) => {
  const externalId = requiredText(input, "appointment_external_id");
  const newStartsAt = requiredText(input, "new_starts_at");
  // Read as the adapter will read it, so that the card shows the time that is written.
  const start = readTimestamp(newStartsAt);
  if (!start) throw new Error("new_starts_at must be a parseable timestamp");
  const adapter = adapterRegistry.get(ctx.adapterId);
  if (!adapter.updateAppointment || !directDbWritesAllowed()) throw new Error(MOVE_ON_SCREEN);

  const findVisit = async () => {
    const visit = visitToMove(externalId, await adapter.getAppointment?.(externalId));
    const { preferredName = "" } = (await adapter.getPatient(visit.patientId)) ?? {};
    return { ...visit, preferredName };
  };
  const newTime = shown(start);
  const visit = await onceApproved(ctx, findVisit, (visit) => ({
    toolName: "reschedule_appointment",
    input: { appointment_external_id: externalId, new_starts_at: newStartsAt },
    reason: `Reschedule ${visit.patient}, from ${visit.time} to ${newTime}`,
    rows: { Patient: visit.patient, Appointment: `${visit.time} · #${externalId}`, "New time": newTime },
    names: `${visit.patient} ${visit.preferredName}`,
    ifChanged: "The appointment was changed while the user was asked. It was not moved.",
  }));
  if (!visit) return answered(DECLINED);
  if (!directDbWritesAllowed()) throw new Error(MOVE_ON_SCREEN);

  const move = await adapter.updateAppointment({ externalId, newStartsAt });
  if (!move.ok) return move.unsure ? failUnsure(ctx, move.error) : answered({ applied: false, error: move.error });
  ctx.onWrite();
  return answered({ applied: true, externalId: move.externalId });
};

/** Whose visit it is, and when. A completed one is a record of what was; a broken one would stay broken at any time. */
function visitToMove(externalId: string, visit?: Appointment | null) {
  if (!visit?.patientName) throw new Error(`No patient has an appointment #${externalId}. Nothing was moved.`);
  const { patientName, patientExternalId, startsAt, status } = visit;
  const state = (startsAt && status) || "not on the schedule";
  if (state !== "scheduled") {
    throw new Error(
      `Appointment #${externalId} of ${patientName} is ${state}, so it can't be moved. Offer to book a new one.`,
    );
  }
  const patient = `${patientName} · #${patientExternalId}`;
  return { patient, patientId: patientExternalId, time: shown(new Date(startsAt)) };
}

/** "Monday 2 May 2033, 2:30 pm" */
function shown(time: Date): string {
  const [day = "", clock = ""] = localTimestamp(time).split("T");
  return `${formatIsoDate(day)}, ${extractTime(clock)}`;
}
