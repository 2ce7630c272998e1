// Which rows of a schedule name a patient: grids also show closures, blocked time, holidays and free slots as rows.
import { isJsonObject } from "../../../../shared/json.ts";
import { oneLine } from "../../../../shared/text.ts";
import { withoutAccents } from "../../../base/texts/withoutAccents.ts";

/** What a grid says in place of a name. */
export const PLACEHOLDER_PATIENT = /\b(?:aucun\s+patient|no\s+patient|non\s+assign)/i;

export function countPatientRows(rows: unknown[] | undefined): number {
  return rows?.filter(isPatientRow).length ?? 0;
}

export function isPatientRow(row: unknown): boolean {
  if (!isJsonObject(row) || row.tbl === "appt_identity" || typeof row.patient_name !== "string") return false;
  const name = oneLine(withoutAccents(row.patient_name)).toLowerCase();
  return name !== "" && !NOT_A_PATIENT.some((label) => label.test(name));
}

/** A label stands alone or before a remark: "Lunch", "Lunch: staff", "Lunch - all", but not "Lunchbox" or "Lunch-Smith". */
const LABEL_END = "\\s*(?:$|[:([]|[-–—](?!\\p{L}))";

/** Here and below, French without its accents: many screens leave them out. */
const BLOCKED_TIME = [
  "block(?:ed)?(?: (?:time|off|out))?",
  "block-?out",
  "(?:stat(?:utory)? )?holiday",
  "lunch(?: break| hour)?",
  "coffee break",
  "(?:staff |team )?meeting",
  "vacation",
  "out of (?:the )?office",
  "no appointments?",
  "bloquee?",
  "(?:jour (?:de )?)?(?:conge|ferie)",
  "(?:pause )?diner",
  "pause(?:[ -]cafe)?",
  "reunion(?: d.equipe)?",
  "vacances",
  "fermee?",
].join("|");

const HOLIDAY = [
  "thanksgiving(?: day)?",
  "christmas(?: day| eve)?",
  "stat(?:utory)? holiday",
  "statutory",
  "action de grace",
  "noel",
].join("|");

const NOT_A_PATIENT = [
  PLACEHOLDER_PATIENT,
  /^[-–—]/,
  /^(?:(?:the )?(?:office|clinic|practice) )?closed(?!\p{L})/u,
  /^(?:l[ea] )?(?:bureau|cabinet|clinique) fermee?(?!\p{L})/u,
  new RegExp(`^(?:${BLOCKED_TIME})${LABEL_END}`, "u"),
  new RegExp(`^(?:${HOLIDAY})[ .!:;,]*$`, "u"),
];
