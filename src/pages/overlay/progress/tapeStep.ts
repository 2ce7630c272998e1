import { PROGRESS_MARK_GLYPH, type ProgressDoneRow, rowWords } from "../../../shared/progressHud/doneRows.ts";
import { PROGRESS_COPY } from "../../../shared/progressHud/words.ts";
import { make, setText } from "../../shared/dom.ts";
import { clipText, tidyEllipsis } from "../words.ts";
import { narrationDelta } from "./rules.ts";

const TITLE_MAX = 200;

/** One step on the tape: its title, the agent's words, and a slot for the mark it ends with. */
export interface TapeStep {
  key: string;
  group: HTMLElement;
  title: HTMLElement;
  slot: HTMLElement;
  /** Stands where no step is yet. */
  beat: boolean;
  done: boolean;
  say?: { line: HTMLElement; from: string };
  /** The finished step of the same words that this one went on in. */
  folded?: { key: string; title: string; parts: number };
}

export function newStep(key: string, title: string): TapeStep {
  const titleElement = make("span", "title", clipText(title, TITLE_MAX));
  const slot = make("span", "slot");
  const group = make("span", "tape-step", titleElement, slot);
  return { key, group, title: titleElement, slot, beat: isBeat(key), done: false };
}

export function isBeat(key: string): boolean {
  return key === "start" || key.startsWith("after:");
}

export function retitle(step: TapeStep, title: string): void {
  setText(step.title, clipText(title, TITLE_MAX));
}

export function finishStep(step: TapeStep, row: ProgressDoneRow, animate: boolean): void {
  const mark = row.mark in PROGRESS_MARK_GLYPH ? row.mark : "ok";
  step.done = true;
  step.beat = false;
  step.group.classList.remove("past");
  step.group.classList.add("done");
  for (const line of step.group.querySelectorAll(".say")) line.classList.add("past");
  step.slot.replaceChildren(mark === "ok" ? check() : clipText(row.glyph, 2));
  step.slot.classList.toggle("fresh", animate);
  if (isPlaceholder(step.title.textContent) && row.text) retitle(step, row.text);
}

/** The run went on before this step was seen to end. */
export function leaveStep(step: TapeStep): void {
  step.group.classList.add("past");
}

/** Whether a step only goes on with what the finished one before it did. */
export function goesOnWith(step: TapeStep, before: TapeStep | undefined): boolean {
  if (!before?.done || step.done || step.beat || !before.slot.querySelector("svg")) return false;
  const words = rowWords(step.title.textContent);
  return words !== "" && !isPlaceholder(step.title.textContent) && words === rowWords(before.title.textContent);
}

/** Two steps of the same words read as one. */
export function foldInto(before: TapeStep, step: TapeStep): void {
  before.folded = { key: before.key, title: before.title.textContent, parts: before.group.childElementCount - 1 };
  before.slot.before(...[...step.group.children].slice(1, -1));
  before.key = step.key;
  before.say = step.say;
  before.done = false;
  before.group.classList.remove("done");
  before.slot.replaceChildren();
  step.group.remove();
}

/** Parts them again: the earlier step had ended well, and the later one, which comes back, has its own end. */
export function unfold(step: TapeStep): TapeStep {
  const { folded } = step;
  if (!folded) return step;
  const own = newStep(step.key, step.title.textContent);
  own.slot.before(...[...step.group.children].slice(folded.parts, -1));
  own.say = step.say;
  step.key = folded.key;
  retitle(step, folded.title);
  step.say = undefined;
  step.folded = undefined;
  step.done = true;
  step.group.classList.add("done");
  step.slot.replaceChildren(check());
  step.slot.classList.remove("fresh");
  step.group.after(own.group);
  return own;
}

/** The agent's own words, as they come: more of them join the line they continue. */
export function sayWords(step: TapeStep, words: string): void {
  const more = step.say ? narrationDelta(step.say.from, words) : null;
  if (step.say && more !== null) {
    step.say.from = words;
    const tidy = tidyEllipsis(more);
    if (tidy.trim()) step.say.line.append(make("span", "words", tidy));
    return;
  }
  const line = make("span", "say", make("span", "words", words));
  step.slot.before(line);
  step.say = { line, from: words };
}

function isPlaceholder(title: string): boolean {
  return title === PROGRESS_COPY.start || title === PROGRESS_COPY.next;
}

function check(): SVGSVGElement {
  const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  svg.setAttribute("viewBox", "0 0 16 16");
  const stroke = document.createElementNS("http://www.w3.org/2000/svg", "path");
  stroke.setAttribute("d", "M3.2 8.6 6.6 11.9 12.9 4.4");
  stroke.setAttribute("pathLength", "1");
  svg.append(stroke);
  return svg;
}
