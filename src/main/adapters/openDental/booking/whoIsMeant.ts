// Whom on file a booking means. A wrong guess books for a stranger or gives somebody a second, empty chart.
import { ForStaffError } from "../recordOwner.ts";
import { formatDate } from "../values.ts";

/** A patient on file who has something of the one who is asked for. Names are compared as one hears them. */
export interface Alike {
  PatNum: string;
  PatStatus: number;
  Birthdate: string;
  hasName: boolean;
  /** Has the first and the last word of the name asked for among all names, or the same name joined ("Mc Donald"). */
  mayHaveName: boolean;
  /** Born on the same day, and has one of the two words. */
  hasPartOfName: boolean;
}

/** What the caller knows of the patient, beside the name. */
export interface Known {
  patNum: string | null;
  birthdate: string | null;
}

/** Nobody only where it is clear that the patient isn't on file. Throws where a person has to look. */
export function whoIsMeant(onFile: Alike[], known: Known): Alike | undefined {
  const numbered = onFile.find(({ PatNum }) => PatNum === known.patNum);
  if (numbered) {
    // The number tells, also where no birth date is on file.
    if (numbered.hasName && compareBirthdates(numbered, known) !== "different") return numbered;
    throw new Error(`ensurePatient: patient ${known.patNum} goes by another name or birth date`);
  }
  const fitting = onFile.filter((patient) => fits(patient, known));
  const active = fitting.filter(({ PatStatus }) => PatStatus === 0);
  const candidates = active.length > 0 ? active : fitting;
  refuseBornApart(candidates);
  const [patient, another] = candidates;
  if (another) throw new Error("ensurePatient: several patients have that name");
  if (!patient && onFile.some((other) => mayBeMeant(other, known))) {
    refuseBornApart(onFile.filter(({ hasName }) => hasName));
    throw new Error("ensurePatient: a patient on file may be meant, who goes by another name or has no birth date");
  }
  return patient;
}

/** The agent on screen goes by the name alone, and can ask nobody during a booking. */
function refuseBornApart(namesakes: Alike[]): void {
  if (new Set(namesakes.map(({ Birthdate }) => Birthdate)).size <= 1) return;
  throw new ForStaffError(
    "Several patients have that name. Give the birth date as Open Dental has it, or book the visit there.",
  );
}

/** Twin or not, the name and the birth date tell; the name alone where no birth date was given. */
function fits(patient: Alike, known: Known): boolean {
  return patient.hasName && ["same", "not given"].includes(compareBirthdates(patient, known));
}

function mayBeMeant(patient: Alike, known: Known): boolean {
  const { mayHaveName, hasPartOfName } = patient;
  // Born on the same day, it may be somebody who has married since.
  const doubts = { same: hasPartOfName, "not on file": mayHaveName, "not given": mayHaveName, different: false };
  return doubts[compareBirthdates(patient, known)];
}

function compareBirthdates({ Birthdate }: Alike, { birthdate }: Known) {
  if (!birthdate) return "not given";
  if (!formatDate(Birthdate)) return "not on file";
  return Birthdate === birthdate ? "same" : "different";
}
