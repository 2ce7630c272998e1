import type { ScheduleReadRefusal } from "../../../../shared/runs/popularTasks.ts";
import { counted } from "../../../../shared/text.ts";
import { publicFailureDetail } from "../../output/sentences.ts";
import type { ParsedSchedule } from "./scheduleSidecar.ts";

/** What a walk's last pane says to the person. */
export interface PaneText {
  headline: string;
  detail: string;
  /** Something is missing from what was imported. */
  incomplete?: true;
}

export function emptyDayPane(displayName: string, observedDate: string | null): PaneText {
  const day = observedDate && observedDate !== "?" ? observedDate : "today";
  return {
    headline: "No appointments scheduled",
    detail: `${displayName} has nothing booked for ${day}, so there was nothing to import. Your calendar is up to date.`,
  };
}

export function chartWalkSuccessPane(patientCount: number, schedule: ParsedSchedule, pmsDisplayName: string): PaneText {
  const imported = `${counted(patientCount, "patient")} imported into Corvane.`;
  const refusal = describeScheduleRefusal(schedule.scheduleReadRefusal, pmsDisplayName);
  return refusal
    ? { headline: "Patients imported — today's schedule was not", detail: `${imported} ${refusal}`, incomplete: true }
    : { headline: "Successfully completed automation", detail: imported };
}

/** What the agent read before it gave up is imported, but the person must know that others are missing. */
export function unfinishedWalkPane(patientCount: number, engineDetail: string, scheduleRefusal: string): PaneText {
  const imported = publicFailureDetail(engineDetail, false) ?? `${patientCount} patients were imported.`;
  const detail = `${imported} Run the import again for the others. ${scheduleRefusal}`.trim();
  return { headline: "Not everyone was imported", detail, incomplete: true };
}

/** Why today's appointments were withheld and what to do about it; empty when they were not. */
export function describeScheduleRefusal(refusal: ScheduleReadRefusal | null, pmsDisplayName: string): string {
  if (!refusal) return "";
  const narrower = `Make the ${pmsDisplayName} window narrower (or move it to one screen) and run the import again.`;
  const because = {
    capture_too_wide: `the ${pmsDisplayName} window is too wide to read at this size, so the agent could not vouch for a single row. ${narrower}`,
    grid_not_found:
      "the agent couldn't find the appointment grid on screen. Open the schedule view and run the import again.",
    schedule_too_narrow: `the schedule columns are too narrow to read at this window size. Widen the ${pmsDisplayName} window (or maximize it) and run the import again.`,
    text_illegible: `the agent could not read the appointment grid clearly enough to trust what it saw. ${narrower}`,
  };
  return `Today's appointments were NOT imported: ${because[refusal.reason]}`;
}
