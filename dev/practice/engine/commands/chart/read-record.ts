import { PATIENTS } from "../../../day.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { DENTAL_ROWS, isNewPatient, MISREAD_DENTAL_ROWS, paneOf, paneRows, proseRows } from "../../pms/recordRows.ts";
import { runPatientTask, taskCall } from "../../popularTask.ts";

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

/** Reads who it is, then the record. Only Tracker shows the teeth in a form that can be read. */
export default function readRecord(engine: Engine): Promise<CommandResult> {
  const { pane, brokenRows } = engine.wishes;
  return runPatientTask(engine, "read_record", (patient) => {
    const { identity, provenance } = paneRows(patient, engine.flags, pane === "found by search");
    if (pane === "without its chart") provenance.chart_screens = 0;
    const other = pane === "another patient's" && PATIENTS.find(({ id }) => id !== patient.id);
    const shown = { ...identity, ...(other && paneOf(other)), ...(pane === "without a name" && { pane_name: "" }) };
    const teeth = engine.flags.pms === "tracker" ? [...DENTAL_ROWS, ...(brokenRows ? MISREAD_DENTAL_ROWS : [])] : [];
    const charted = isNewPatient(patient) ? [] : [...proseRows(patient), ...teeth];
    return {
      steps: [
        { title: "Read who it is", thought: "I'm reading the patient's pane.", rows: [shown] },
        {
          title: "Read the visits",
          thought: "I'm going down the record.",
          rows: [...charted, { ...provenance, title_mismatch: Number(pane === "another title") }],
        },
      ],
      detail: "The record was read.",
    };
  });
}
