// The form fields that a person can set a rule for by picking, and the sentences those rules consist of.
import type { FieldObserved } from "../../engine/output/stepLines.ts";
import { screenPrefText } from "../../preferences/screening.ts";

export interface PrefField {
  /** As the engine reports it. */
  key: string;
  pmsId: string;
  /** The planner's task. */
  taskId: string;
  label: string;
  /** By the practice software's own ids. */
  values: { id: string; label: string }[];
  sentence: `${string}{value}${string}`;
}

const PREF_FIELDS: PrefField[] = [
  {
    key: "note_type",
    pmsId: "opendental",
    taskId: "write_note",
    label: "Note type",
    values: [
      { id: "ApptRelated", label: "Appointment linked" },
      { id: "Insurance", label: "Insurance" },
      { id: "Financial", label: "Financial" },
      { id: "Recall", label: "Recall" },
      { id: "Misc", label: "Miscellaneous" },
      { id: "FHIR", label: "FHIR" },
    ],
    sentence: "When writing a note in Open Dental, set the note type to {value}.",
  },
];

export interface PickRow {
  label: string;
  field: PrefField;
  observed: FieldObserved | null;
}

export function fieldsFor(pmsId: string, plannerTaskId: string): PrefField[] {
  return PREF_FIELDS.filter((field) => field.pmsId === pmsId && field.taskId === plannerTaskId);
}

/** The job's fields; those that the run has met come first. */
export function buildPickRows(pmsId: string, plannerTaskId: string, observed: FieldObserved[]): PickRow[] {
  return fieldsFor(pmsId, plannerTaskId)
    .map((field) => {
      const met = observed.findLast(({ key }) => key === field.key) ?? null;
      return { label: met?.chosen ? `${field.label} — I chose ${met.chosen}` : field.label, field, observed: met };
    })
    .sort((a, b) => Number(!a.observed) - Number(!b.observed));
}

/** What the field could have been instead. A value whose sentence the store would refuse isn't offered. */
export function buildValueOptions({ field, observed }: PickRow): string[] {
  const labels = observed?.options.length ? observed.options : field.values.map(({ label }) => label);
  return [...new Set(labels)].filter(
    (label) =>
      label !== observed?.chosen && screenPrefText(composePrefSentenceForLabel(field, label, observed?.chosen)).ok,
  );
}

/** Null for an id that the field doesn't have. */
export function composePrefSentence(field: PrefField, valueId: string, avoid = ""): string | null {
  return composePrefSentenceForLabel(field, field.values.find(({ id }) => id === valueId)?.label ?? "", avoid);
}

export function composePrefSentenceForLabel(field: PrefField, label: string, avoid = ""): string | null {
  const [wanted, unwanted] = [label.trim(), avoid.trim()];
  if (!wanted) return null;
  // A function, since "$&" in a text would be taken for a pattern.
  const sentence = field.sentence.replace("{value}", () => wanted);
  return unwanted && unwanted !== wanted ? `${sentence} Do not use ${unwanted}.` : sentence;
}
