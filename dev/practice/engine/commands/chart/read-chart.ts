import { dayFromToday, PATIENTS, type PracticePatient, VISITS } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { runPatientTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["pat-num", "patient", "odontograms", "perio-exams", "notes-years"] });

/** Reads a chart as rows of Open Dental's tables, and says how far back it went when it was given a scope. */
export default function readChart(engine: Engine): Promise<CommandResult> {
  const { odontograms, "perio-exams": perio_exams, "notes-years": notes_years } = engine.flags;
  return runPatientTask(engine, "read_chart", (wanted) => {
    const other = engine.wishes.pane === "another patient's" && PATIENTS.find(({ id }) => id !== wanted.id);
    const patient = other || wanted;
    const perio = [
      { tbl: "perioexam", PerioExamNum: 1, ExamDate: dayFromToday(-180) },
      { tbl: "periomeasure", PerioExamNum: 1, SequenceType: 4, IntTooth: 3, MBvalue: 3, Bvalue: 2, DBvalue: 4 },
    ];
    const cutoff = dayFromToday(-365 * Number(notes_years ?? 0));
    const scope = { tbl: "chart_scope", odontograms, perio_exams, notes_years, cutoff, perio_read: 1 };
    return {
      steps: [
        { title: "Read who it is", thought: "I'm reading the patient's details.", rows: [patientRow(patient)] },
        { title: "Read the procedures", thought: "I'm going down the progress notes.", rows: procedureRows(patient) },
        {
          title: "Read the perio chart",
          thought: "I'm reading the last exam.",
          rows: notes_years ? [...perio, scope] : perio,
        },
      ],
      detail: "The chart was read.",
    };
  });
}

function patientRow({ id, firstName, lastName, dateOfBirth = "0001-01-01", sex, phone }: PracticePatient) {
  const Gender = ["male", "female", "unknown"].indexOf(sex);
  return {
    tbl: "patient",
    PatNum: id,
    FName: firstName,
    LName: lastName,
    Birthdate: dateOfBirth,
    Gender,
    WirelessPhone: phone,
  };
}

function procedureRows(patient: PracticePatient) {
  return VISITS.filter((visit) => visit.patient === patient.id).flatMap(({ id, day, procedure, status }) => [
    {
      tbl: "procedurelog",
      ProcNum: id,
      ProcDate: dayFromToday(day),
      ProcStatus: status === "completed" ? 2 : 1,
      Descript: procedure,
    },
    { tbl: "procnote", ProcNum: id, Note: `${procedure}, as discussed.` },
  ]);
}
