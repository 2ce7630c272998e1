// What the progress line says of the step under way.
import type { OverlayStep } from "../chrome/overlayState.ts";
import { capitalised } from "../text.ts";
import { mayYetRestate, restatesTitle } from "./restating.ts";
import {
  cleanLine,
  finishedThoughts,
  hasEnded,
  hasOutput,
  head,
  isGenericTitle,
  ownTitles,
  PROGRESS_COPY,
  spokenLine,
  tail,
} from "./words.ts";

const PROGRESS_TITLE_MAX_CHARS = 160;
const PROGRESS_LIVE_MAX_CHARS = 240;

interface CurrentLine {
  key: string;
  title: string;
  /** The engine's words worth showing after the title. */
  narration: string;
  /** Its latest words, shown or not. */
  heard: string;
}

export function deriveCurrent(steps: OverlayStep[]): CurrentLine {
  const step = steps.at(-1);
  if (!step) return { key: "start", title: PROGRESS_COPY.start, narration: "", heard: "" };
  if (hasEnded(step)) return { key: `after:${step.id}`, title: PROGRESS_COPY.next, narration: "", heard: "" };
  const key = `step:${step.id}`;
  const raw = cleanLine(step.title);
  if (steps.length === 1 && !hasOutput(step)) {
    return { key, title: PROGRESS_COPY.start, ...narrationOf(step, PROGRESS_COPY.start, false) };
  }
  if (!raw || isGenericTitle(raw)) {
    return { key, title: PROGRESS_COPY.next, ...narrationOf(step, PROGRESS_COPY.next, false) };
  }
  return { key, title: head(capitalised(raw), PROGRESS_TITLE_MAX_CHARS), ...narrationOf(step, raw, true) };
}

/**
 * A step without a name of its own is named by its first thought, so only what follows that thought adds anything.
 */
function narrationOf(step: OverlayStep, title: string, named: boolean): Pick<CurrentLine, "narration" | "heard"> {
  const streaming = spokenLine(step.streamingThought);
  const lines = finishedThoughts(step);
  const newest = lines.at(-1) ?? "";
  const speaksFreely = named || ownTitles(step);
  const heard = streaming || newest;
  if (streaming && (speaksFreely || lines.length >= 1)) {
    const narration = tail(streaming, PROGRESS_LIVE_MAX_CHARS);
    if (!mayYetRestate(narration, title)) return { narration, heard };
  }
  if (newest && (speaksFreely || lines.length >= 2) && !restatesTitle(newest, title)) {
    return { narration: tail(newest, PROGRESS_LIVE_MAX_CHARS), heard };
  }
  return { narration: "", heard };
}
