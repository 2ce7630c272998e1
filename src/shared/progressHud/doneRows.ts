// The finished steps, as the rows above the progress line.
import type { OverlayStep } from "../chrome/overlayState.ts";
import { STEP_OUTCOMES, type StepOutcome, stepOutcomeForChat } from "../runs/stepOutcome.ts";
import { capitalised } from "../text.ts";
import { restatesTitle } from "./restating.ts";
import {
  cleanLine,
  finishedThoughts,
  hasEnded,
  head,
  isGenericTitle,
  ownTitles,
  PROGRESS_COPY,
  plainLine,
} from "./words.ts";

type ProgressMark = StepOutcome | "question" | "rule";

export interface ProgressDoneRow {
  id: string;
  mark: ProgressMark;
  glyph: string;
  text: string;
}

/**
 * Applied after folding, so it limits the rows shown and not the steps that went into them.
 */
const PROGRESS_DONE_MAX = 6;
const PROGRESS_ROW_MAX_CHARS = 140;

export const PROGRESS_MARK_GLYPH: Record<ProgressMark, string> = {
  ok: "✓",
  failed: "×",
  skipped: "○",
  held: "▲",
  question: "?",
  rule: "·",
};

/**
 * Running steps are left out; the rest keep their order, oldest first, and the cut drops rows from
 * the front.
 */
export function doneRows(steps: OverlayStep[]): ProgressDoneRow[] {
  return foldRepeatedRows(steps.filter(hasEnded).map(toDoneRow)).slice(-PROGRESS_DONE_MAX);
}

/** The words by which two rows say the same. */
export function rowWords(text: string): string {
  // "Check the schedule." and "check  the schedule" both come out as "check the schedule".
  return text
    .toLowerCase()
    .replace(/\s+/g, " ")
    .replace(/[\s.,;:!?]+$/, "")
    .trim();
}

function toDoneRow(step: OverlayStep): ProgressDoneRow {
  // A step with neither kind nor outcome counts as ok.
  const mark = step.kind ?? outcomeOf(step) ?? "ok";
  return {
    id: String(step.id),
    mark,
    glyph: PROGRESS_MARK_GLYPH[mark],
    text: head(doneText(step), PROGRESS_ROW_MAX_CHARS),
  };
}

function doneText(step: OverlayStep): string {
  const title = cleanLine(step.title);
  if (step.kind === "question") return cleanLine(step.summary) || capitalised(title) || PROGRESS_COPY.next;
  const suffix = step.kind === "rule" ? PROGRESS_COPY.ruleSuffix : "";
  // A real title settles the text, so thoughts and summary are read only for steps with an empty
  // or numbered one.
  if (title && !isGenericTitle(title)) return capitalised(title) + suffix;
  const thoughts = finishedThoughts(step);
  const closing = cleanLine(stepOutcomeForChat(plainLine(step.summary)).summary);
  if (ownTitles(step) && thoughts.length > 0) {
    // A closing line is news only if it goes beyond every single thought, not just the last.
    const news = closing && !thoughts.some((thought) => restatesTitle(closing, thought));
    return (news ? capitalised(closing) : PROGRESS_COPY.next) + suffix;
  }
  return capitalised(thoughts[0] || closing || outcomePhrase(step) || PROGRESS_COPY.next) + suffix;
}

function outcomePhrase(step: OverlayStep): string {
  const outcome = outcomeOf(step);
  if (!outcome) return "";
  return outcome === "ok" ? PROGRESS_COPY.done : PROGRESS_COPY[outcome];
}

function outcomeOf(step: OverlayStep): StepOutcome | undefined {
  const summary = plainLine(step.summary);
  // An outcome that is not in the list is passed over, and the summary decides instead.
  return (
    STEP_OUTCOMES.find((one) => one === step.outcome) ?? (summary ? stepOutcomeForChat(summary).outcome : undefined)
  );
}

/** A finished step that says the same as the one before it takes its place. */
function foldRepeatedRows(rows: ProgressDoneRow[]): ProgressDoneRow[] {
  const folded: ProgressDoneRow[] = [];
  for (const row of rows) {
    const last = folded.at(-1);
    // Compares with the last row kept, so only neighbours fold; the same text further back stays.
    if (last && canFold(last) && canFold(row) && rowWords(last.text) === rowWords(row.text)) folded.pop();
    folded.push(row);
  }
  return folded;
}

function canFold(row: ProgressDoneRow): boolean {
  // The neutral line is excluded because it names no action that could have been repeated.
  return row.mark === "ok" && rowWords(row.text) !== rowWords(PROGRESS_COPY.next);
}
