import type { CommandResult, Engine } from "../../Engine.ts";
import { rulesFollowed } from "../../library/rules.ts";
import { keepChange } from "../../pms/changes.ts";
import { runPatientTask, taskCall } from "../../popularTask.ts";

export const call = taskCall({ takes: ["patient", "note", "visit-date", "visit-time"], switches: ["allow-write"] });

const NOTE_TYPES = ["Appointment linked", "Insurance", "Financial", "Recall", "Miscellaneous"];

/** Writes a note, of the type that a rule of the clinic names. Without "--allow-write" it only rehearses. */
export default function writeNote(engine: Engine): Promise<CommandResult> {
  const { note, "visit-date": visitDate, "visit-time": visitTime, "allow-write": allowed } = engine.flags;
  const rules = rulesFollowed(engine, "write_note");
  const noteType = NOTE_TYPES.find((type) => rules.some(({ text }) => text.includes(`to ${type}`))) ?? "Financial";
  return runPatientTask(engine, "write_note", ({ id }) => ({
    steps: [
      {
        title: "Choose the note's type",
        thought: `I'm choosing ${noteType}.`,
        act: () => engine.tell("field-observed", { key: "note_type", options: NOTE_TYPES, chosen: noteType }),
      },
      {
        title: "Type the note",
        thought: "I'm typing it in, and saving.",
        act: () => allowed && keepChange({ kind: "note", patientId: String(id), note, noteType, visitDate, visitTime }),
      },
    ],
    detail: allowed ? "The note is in the chart." : "Dry run: no note was written.",
  }));
}
