// What a review compares: each field as the run recorded it, beside what stood on the screen.
import { oneLine } from "../../../shared/text.ts";

interface ReviewStep {
  step: number | string;
  recorded: Record<string, string>;
  /** Null when the screen was not read. */
  onScreen: Record<string, string> | null;
}

interface PairedStep {
  step: ReviewStep["step"];
  rows: { field: string; recorded: string; onScreen: string | null; match: boolean | null }[];
}

export function pairStep({ step, recorded, onScreen }: ReviewStep): PairedStep {
  const fields = Object.keys({ ...recorded, ...onScreen }).sort();
  const rows = fields.map((field) => {
    const kept = textOf(recorded, field);
    const seen = onScreen && textOf(onScreen, field);
    return { field, recorded: kept, onScreen: seen, match: seen === null ? null : plain(seen) === plain(kept) };
  });
  return { step, rows };
}

/** How many steps have a field that differs. */
export function mismatchCount(steps: readonly ReviewStep[]): number {
  return steps.filter((step) => pairStep(step).rows.some(({ match }) => match === false)).length;
}

export function uncomparableCount(steps: readonly ReviewStep[]): number {
  return steps.filter(({ onScreen }) => onScreen === null).length;
}

function textOf(values: Record<string, string>, field: string): string {
  return (Object.hasOwn(values, field) && values[field]) || "";
}

function plain(text: string): string {
  return oneLine(text).toLowerCase();
}
