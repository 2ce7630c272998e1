import type { ProgressDoneRow } from "../../../shared/progressHud/doneRows.ts";
import type { ProgressHudView } from "../../../shared/progressHud/progressHud.ts";
import { make, setText } from "../../shared/dom.ts";
import { byId } from "../../shared/page.ts";
import { clipText } from "../words.ts";
import {
  finishStep,
  foldInto,
  goesOnWith,
  isBeat,
  leaveStep,
  newStep,
  retitle,
  sayWords,
  type TapeStep,
  unfold,
} from "./tapeStep.ts";

const LIVE_MAX = 400;

const track = byId("ph-track");
const thinking = make("span", "thinking");

/** Oldest first, as on screen. */
let tape: TapeStep[] = [];
const seen = new Set<string>();

export function tapeIsEmpty(): boolean {
  return tape.length === 0;
}

/** The step that still runs, at the tape's newest end. */
export function runningStep(): TapeStep | undefined {
  const last = tape.at(-1);
  return last?.done ? undefined : last;
}

export function resetTape(): void {
  tape = [];
  seen.clear();
  track.replaceChildren();
}

/** Whether the view opens another run than the one on the tape. */
export function opensRun({ currentKey, done }: ProgressHudView): boolean {
  return currentKey === "start" && done.length === 0 && tape.some((step) => !step.beat);
}

/** Brings the tape up to the view. What is on it stays as it is: words only join it. */
export function paintTape(view: ProgressHudView, lineShown: boolean): void {
  const animate = lineShown && !tapeIsEmpty();
  for (const row of view.done) takeDone(row, animate);
  const key = view.currentKey || `title:${view.current}`;
  let current = takeCurrent(key, view.current);
  if (!current.beat) seen.add(key);
  const before = tape.at(-2);
  if (before && current === tape.at(-1) && goesOnWith(current, before)) {
    foldInto(before, current);
    tape.pop();
    current = before;
  }
  takeLive(current, view);
}

/** Takes the steps off the tape that lie wholly left of the offset, and answers how far the rest moved. */
export function pruneLeftOf(offset: number): number {
  let moved = 0;
  for (let [first, second] = tape; first && second; [first, second] = tape) {
    if (first.group.offsetLeft + first.group.offsetWidth >= offset - moved) break;
    const before = second.group.offsetLeft;
    first.group.remove();
    tape.shift();
    moved += before - second.group.offsetLeft;
  }
  return moved;
}

function takeDone(row: ProgressDoneRow, animate: boolean): void {
  if (!row.id) return;
  const key = `step:${row.id}`;
  const known = tape.find((step) => step.key === key);
  if (known?.done) return;
  if (known) {
    finishStep(row.mark === "ok" ? known : part(known), row, animate);
    return;
  }
  if (seen.has(key)) return;
  seen.add(key);
  // A step that came and went unseen is not put before words that a person is reading.
  if (animate) return;
  const step = newStep(key, row.text);
  finishStep(step, row, false);
  const running = runningStep();
  if (running) {
    running.group.before(step.group);
    tape.splice(-1, 0, step);
  } else append(step);
}

function takeCurrent(key: string, title: string): TapeStep {
  const last = runningStep();
  if (last?.key === key) {
    if (title && clipText(title, 200) !== last.title.textContent) retitle(part(last), title);
  } else if (last?.beat) {
    if (last.title.textContent === title) [last.key, last.beat] = [key, isBeat(key)];
    else {
      last.group.remove();
      tape.pop();
    }
  } else if (last) leaveStep(part(last));

  const known = tape.find((step) => step.key === key);
  if (known) return known;
  const step = newStep(key, title);
  append(step);
  return step;
}

function append(step: TapeStep): void {
  track.append(step.group);
  tape.push(step);
}

function takeLive(step: TapeStep, view: ProgressHudView): void {
  const live = step.done ? "" : clipText(view.live, LIVE_MAX);
  if (live && view.liveKind === "narration") sayWords(step, live);
  if (live && view.liveKind === "thinking") {
    setText(thinking, live);
    if (thinking.nextSibling !== step.slot) step.slot.before(thinking);
  } else thinking.remove();
}

/** The step's own group, taken out of the one it was folded into. */
function part(step: TapeStep): TapeStep {
  const own = unfold(step);
  if (own !== step) tape.splice(tape.indexOf(step) + 1, 0, own);
  return own;
}
