// A patient's record as the engine reads it off the screen, in rows that belong to no one practice software.
import { dayFromToday, OPERATORIES, type PracticePatient, type PracticeVisit, VISITS } from "../../day.ts";
import type { Engine } from "../Engine.ts";

/** Whose pane this is, and how the engine came there: from the patient's visit of the day asked for, or of today. */
export function paneRows(patient: PracticePatient, flags: Engine["flags"], wasSearched: boolean) {
  const { "appt-time": time, "appt-date": date = dayFromToday(0) } = flags;
  const isAsked = (one: PracticeVisit) => one.patient === patient.id && dayFromToday(one.day) === date;
  const visit = time && !wasSearched && VISITS.find(isAsked);
  const identity = {
    section: "identity",
    opened_from: visit ? "appointment" : "search",
    ...(visit && {
      appt_time: visit.time,
      appt_column: OPERATORIES.find(({ id }) => id === visit.operatory)?.name,
    }),
    ...paneOf(patient),
  };
  const provenance = {
    section: "provenance",
    opened_via: visit ? "schedule" : "searched",
    chart_screens: 2,
    title_match: 2,
  };
  return { identity, provenance };
}

export function paneOf({ firstName, lastName, phone, dateOfBirth }: PracticePatient) {
  const years = dateOfBirth && new Date(Date.now() - Date.parse(dateOfBirth)).getUTCFullYear() - 1970;
  return { pane_name: `${lastName}, ${firstName}`, phone, dob: dateOfBirth, age: years && `${years} yrs` };
}

/** Nothing stands in the record before the first examination. */
export function isNewPatient({ id }: PracticePatient): boolean {
  return VISITS.some(({ patient, procedure }) => patient === id && procedure.startsWith("New patient"));
}

export function proseRows({ id }: PracticePatient): object[] {
  const encounters = VISITS.filter((visit) => visit.patient === id).map(({ day, procedure }) => ({
    section: "encounters",
    date: dayFromToday(day),
    text: procedure,
  }));
  return [
    ...encounters,
    { section: "Medications", text: "Amoxicillin 500 mg, three a day" },
    { section: "Problems", text: "Grinds at night" },
  ];
}

export const DENTAL_ROWS = [
  { section: "chart", tooth: "16", status: "existing", label: "Amalgam", surfaces: "MO", date: "2019-04-02" },
  { section: "chart", tooth: "26", status: "planned", label: "Crown, porcelain", code: "27201" },
  {
    section: "perio",
    exam_date: "March 5, 2024",
    tooth: 16,
    mb: 3,
    b: 2,
    db: 4,
    ml: 3,
    l: 2,
    dl: 5,
    bleeding: "db dl",
  },
  { section: "perio", exam_date: "March 5, 2024", tooth: 26, mb: 2, b: 2, db: 3, ml: 2, l: 1, dl: 3, bleeding: "none" },
];

/** A tooth that nobody has, and a date that reads two ways. */
export const MISREAD_DENTAL_ROWS = [
  { section: "chart", tooth: "91", status: "existing", label: "Amalgam" },
  { section: "perio", exam_date: "05/03/2024", tooth: 36, mb: 3 },
];
