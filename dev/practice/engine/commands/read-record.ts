/*
 * Answers a request for a patient's record with rows made from the practice's own sample day. The
 * shared patient task hands over the patient, and the callback returns the steps to play and the
 * rows that each one yields: first who the patient is, then the visits.
 */
import { dayFromToday, VISITS } from "../../day.ts";
import type { CommandResult, Engine } from "../Engine.ts";
import { fullName, runPatientTask, taskCall } from "../popularTask.ts";

export const call = taskCall({
  takes: [
    "patient",
    "patient-id",
    "appt-date",
    "appt-time",
    "appt-column",
    "odontograms",
    "perio-exams",
    "notes-years",
  ],
});

/** Reads a record as rows of sections, in a form that belongs to no one practice software. */
export default function readRecord(engine: Engine): Promise<CommandResult> {
  return runPatientTask(engine, "read_record", (patient) => {
    const identity = {
      section: "identity",
      pane_name: fullName(patient),
      phone: patient.phone,
      dob: patient.dateOfBirth,
    };
    // Visits hold a day relative to today, so the dates in these rows move along with the
    // calendar. A patient without visits gets an empty list, and the step is still played.
    const encounters = VISITS.filter((visit) => visit.patient === patient.id).map(({ day, procedure }) => ({
      section: "encounters",
      date: dayFromToday(day),
      text: procedure,
    }));
    return {
      steps: [
        { title: "Read who it is", thought: "I'm reading the patient's pane.", rows: [identity] },
        { title: "Read the visits", thought: "I'm going down the record.", rows: encounters },
      ],
      detail: "The record was read.",
    };
  });
}
