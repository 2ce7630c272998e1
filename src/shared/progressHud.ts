/*
 * Turns thinking events and lists of steps into the model of a progress line, and that model into
 * what is drawn. The caller holds the model: it begins with initialProgressHud, passes each event
 * through reduceProgressHud and reads the result with progressHudView. A running event brings a
 * list of steps, from which the current line and the finished rows are worked out afresh, while
 * the key, hashes and times kept in the model tell what has changed since the event before. Those
 * times decide whether the thinking cue or the engine's own words show.
 */
import { fnv1a } from "./fnv1a.ts";
import type { OverlayState, OverlayStep } from "./overlayState.ts";
import { STEP_OUTCOMES, type StepOutcome, stepOutcomeForChat } from "./stepOutcome.ts";

/** What the progress line at the bottom of the screen is made from, for one owner of the overlay. */
export interface ProgressHudModel {
  phase: "running" | "decision" | "ended";
  paused: boolean;
  done: ProgressDoneRow[];
  currentKey: string;
  currentTitle: string;
  /**
   * Moves only when currentKey changes; new words within a step leave it alone.
   */
  currentSinceMs: number;
  narration: string;
  /**
   * Hash of the latest words even when they are not shown, so that withheld words still move
   * narrationAtMs.
   */
  heardSig: number;
  narrationAtMs: number;
  /**
   * Running events leave this set; progressHudView compares the times to see whether the cue still
   * holds.
   */
  thinkingActive: boolean;
  thinkingSig: number;
  thinkingAtMs: number;
}

type ProgressMark = StepOutcome | "question" | "rule";

export interface ProgressDoneRow {
  id: string;
  mark: ProgressMark;
  glyph: string;
  text: string;
}

export interface ProgressHudView {
  visible: boolean;
  paused: boolean;
  done: ProgressDoneRow[];
  current: string;
  currentKey: string;
  live: string;
  liveKind: "thinking" | "narration" | "none";
}

export type ProgressHudEvent =
  | { type: "thinking"; text: string; nowMs: number }
  | { type: "state"; kind: OverlayState["kind"]; steps?: OverlayStep[]; pausedAtMs?: number; nowMs: number };

const PROGRESS_DONE_MAX = 6;
const PROGRESS_TITLE_MAX_CHARS = 160;
const PROGRESS_ROW_MAX_CHARS = 140;
const PROGRESS_LIVE_MAX_CHARS = 240;

export const PROGRESS_COPY = {
  start: "Getting started",
  next: "Deciding the next step",
  ruleSuffix: " — your rule",
  thinking: "Thinking it through",
  done: "Done",
  held: "Held by a safety check",
  failed: "That step didn't work",
  skipped: "Skipped",
};

export const PROGRESS_MARK_GLYPH: Record<ProgressMark, string> = {
  ok: "✓",
  failed: "×",
  skipped: "○",
  held: "▲",
  question: "?",
  rule: "·",
};

/**
 * Key, title and empty fields equal what withSteps derives from an empty list, so a first running
 * event without steps or pause hands back this same record.
 */
export function initialProgressHud(nowMs: number): ProgressHudModel {
  return {
    phase: "running",
    paused: false,
    done: [],
    currentKey: "start",
    currentTitle: PROGRESS_COPY.start,
    currentSinceMs: nowMs,
    narration: "",
    heardSig: 0,
    narrationAtMs: nowMs,
    thinkingActive: false,
    thinkingSig: 0,
    thinkingAtMs: 0,
  };
}

/** The model after the event; the very same record when the event changes nothing. */
export function reduceProgressHud(model: ProgressHudModel, event: ProgressHudEvent): ProgressHudModel {
  const next = event.type === "thinking" ? withThinking(model, event) : withState(model, event);
  // Compared by content, because withSteps builds a new record and new rows on each call. The key
  // order stays the same since a changed record starts as a spread of the model.
  return JSON.stringify(next) === JSON.stringify(model) ? model : next;
}

export function progressHudView(model: ProgressHudModel): ProgressHudView {
  const { narration, thinkingAtMs } = model;
  // Any new word heard from the step hides the thinking cue until the thinking itself goes on.
  const thinking = model.thinkingActive && thinkingAtMs >= model.currentSinceMs && thinkingAtMs >= model.narrationAtMs;
  // The rows are copied, so a caller that edits the view does not change the model.
  return {
    visible: model.phase === "running",
    paused: model.paused,
    done: model.done.map((row) => ({ ...row })),
    current: model.currentTitle,
    currentKey: model.currentKey,
    live: thinking ? PROGRESS_COPY.thinking : narration,
    liveKind: thinking ? "thinking" : narration ? "narration" : "none",
  };
}

/**
 * The same text again, whatever its spacing, leaves thinkingAtMs where it was and so cannot bring
 * back a cue that newer words have hidden. Blank text has the signature 0 and switches the cue
 * off.
 */
function withThinking(model: ProgressHudModel, event: ProgressHudEvent & { type: "thinking" }): ProgressHudModel {
  const thinkingSig = signature(oneLine(event.text));
  if (thinkingSig === model.thinkingSig) return model;
  return { ...model, thinkingActive: thinkingSig !== 0, thinkingSig, thinkingAtMs: event.nowMs };
}

/**
 * Decisions and endings change only the phase, so rows and current line stay in the model for the
 * next running event to compare with.
 */
function withState(model: ProgressHudModel, event: ProgressHudEvent & { type: "state" }): ProgressHudModel {
  switch (event.kind) {
    case "running":
      return withSteps(model, event.steps ?? [], event.pausedAtMs !== undefined, event.nowMs);
    case "question":
    case "settle":
    case "error":
      return { ...model, phase: "decision" };
    case "success":
      return { ...model, phase: "ended" };
    default:
      return model;
  }
}

/**
 * A change of words is judged by the hash as well as by the narration: when an unnamed step
 * finishes its first thought, the narration stays empty, yet narrationAtMs moves to now and hides
 * an older thinking cue.
 */
function withSteps(model: ProgressHudModel, steps: OverlayStep[], paused: boolean, nowMs: number): ProgressHudModel {
  const { key, title, narration, heard } = deriveCurrent(steps);
  const heardSig = signature(heard);
  const keyChanged = key !== model.currentKey;
  const wordsChanged = keyChanged || narration !== model.narration || heardSig !== model.heardSig;
  return {
    ...model,
    phase: "running",
    paused,
    done: doneRows(steps),
    currentKey: key,
    currentTitle: title,
    currentSinceMs: keyChanged ? nowMs : model.currentSinceMs,
    narration,
    heardSig,
    narrationAtMs: wordsChanged ? nowMs : model.narrationAtMs,
  };
}

interface CurrentLine {
  /**
   * Goes from `step:3` to `after:3` when step 3 ends, which restarts currentSinceMs.
   */
  key: string;
  title: string;
  /** The engine's words worth showing after the title. */
  narration: string;
  /** Its latest words, shown or not. */
  heard: string;
}

/**
 * Looks at the last step alone; the earlier ones matter here only by their number.
 */
function deriveCurrent(steps: OverlayStep[]): CurrentLine {
  const step = steps.at(-1);
  if (!step) return { key: "start", title: PROGRESS_COPY.start, narration: "", heard: "" };
  if (hasEnded(step)) return { key: `after:${step.id}`, title: PROGRESS_COPY.next, narration: "", heard: "" };
  const key = `step:${step.id}`;
  const raw = cleanLine(step.title);
  // The opening line stays until the first step has put out something, even when that step has a
  // title. Later steps show their title at once.
  if (steps.length === 1 && !hasOutput(step)) {
    return { key, title: PROGRESS_COPY.start, ...narrationOf(step, PROGRESS_COPY.start, false) };
  }
  if (!raw || isGenericTitle(raw)) {
    return { key, title: PROGRESS_COPY.next, ...narrationOf(step, PROGRESS_COPY.next, false) };
  }
  // narrationOf gets the title before it is cut, so words beyond the 160 characters still count as
  // the title's own.
  return { key, title: clip(sentenceCase(raw), PROGRESS_TITLE_MAX_CHARS), ...narrationOf(step, raw, true) };
}

/**
 * A step without a name of its own is named by its first thought, so only what follows that thought adds anything.
 */
function narrationOf(step: OverlayStep, title: string, named: boolean): Pick<CurrentLine, "narration" | "heard"> {
  const streaming = spokenLine(step.streamingThought);
  const lines = finishedThoughts(step);
  const newest = lines.at(-1) ?? "";
  const speaksFreely = named || ownTitles(step);
  // Taken before the checks below, so words that are held back still count as heard.
  const heard = streaming || newest;
  // An unnamed step has to finish one thought before its next words may show, unless its titles
  // are its own.
  if (streaming && (speaksFreely || lines.length >= 1)) {
    const narration = tail(streaming, PROGRESS_LIVE_MAX_CHARS);
    // When the words so far may only repeat the title, control falls through to the newest
    // finished thought.
    if (!mayYetRestate(narration, title)) return { narration, heard };
  }
  // With a single finished thought, newest is the very one that names an unnamed step, hence the
  // two.
  if (newest && (speaksFreely || lines.length >= 2) && !restatesTitle(newest, title)) {
    return { narration: tail(newest, PROGRESS_LIVE_MAX_CHARS), heard };
  }
  return { narration: "", heard };
}

/**
 * Folding comes before the cut, so repeats take up no places: seven finished steps with one
 * foldable pair of neighbours give six rows and lose no text.
 */
function doneRows(steps: OverlayStep[]): ProgressDoneRow[] {
  return foldRepeatedRows(steps.filter(hasEnded).map(toDoneRow)).slice(-PROGRESS_DONE_MAX);
}

function toDoneRow(step: OverlayStep): ProgressDoneRow {
  // The kind wins over the outcome, so a question or rule keeps its own glyph even when its
  // summary tells of a failure.
  const mark = step.kind ?? outcomeOf(step) ?? "ok";
  return {
    id: String(step.id),
    mark,
    glyph: PROGRESS_MARK_GLYPH[mark],
    text: clip(doneText(step), PROGRESS_ROW_MAX_CHARS),
  };
}

function doneText(step: OverlayStep): string {
  const title = cleanLine(step.title);
  // A question is shown by its summary first, and by its title only when there is none.
  if (step.kind === "question") return cleanLine(step.summary) || sentenceCase(title) || PROGRESS_COPY.next;
  const suffix = step.kind === "rule" ? PROGRESS_COPY.ruleSuffix : "";
  if (title && !isGenericTitle(title)) return sentenceCase(title) + suffix;
  const thoughts = finishedThoughts(step);
  const closing = cleanLine(stepOutcomeForChat(oneLine(step.summary)).summary);
  // For such a step the closing words count only if they add to its thoughts. "Reading row 3"
  // closed by "reading row 3." adds nothing and gives the neutral line.
  if (ownTitles(step) && thoughts.length > 0) {
    const news = closing && !thoughts.some((thought) => restatesTitle(closing, thought));
    return (news ? sentenceCase(closing) : PROGRESS_COPY.next) + suffix;
  }
  // The first thought names the step; the closing words, the outcome phrase and the neutral line
  // each step in only when all before them are empty.
  return sentenceCase(thoughts[0] || closing || outcomePhrase(step) || PROGRESS_COPY.next) + suffix;
}

function outcomePhrase(step: OverlayStep): string {
  const outcome = outcomeOf(step);
  if (!outcome) return "";
  // PROGRESS_COPY has no key "ok", so that outcome takes the text under "done".
  return outcome === "ok" ? PROGRESS_COPY.done : PROGRESS_COPY[outcome];
}

/**
 * A recorded outcome counts only when it is one of STEP_OUTCOMES; otherwise the summary is read
 * for one. Undefined means that neither told anything.
 */
function outcomeOf(step: OverlayStep): StepOutcome | undefined {
  const summary = oneLine(step.summary);
  return (
    STEP_OUTCOMES.find((one) => one === step.outcome) ?? (summary ? stepOutcomeForChat(summary).outcome : undefined)
  );
}

/** A finished step that says the same as the one before it takes its place. */
function foldRepeatedRows(rows: ProgressDoneRow[]): ProgressDoneRow[] {
  const folded: ProgressDoneRow[] = [];
  for (const row of rows) {
    const last = folded.at(-1);
    // The older row goes and the newer one is pushed with its own id, so a run of repeats shrinks
    // to its last row.
    if (last && canFold(last) && canFold(row) && rowWords(last.text) === rowWords(row.text)) folded.pop();
    folded.push(row);
  }
  return folded;
}

/**
 * Two failures stay two rows, and so do two neutral lines, since equal neutral texts do not show
 * that the steps did the same.
 */
function canFold(row: ProgressDoneRow): boolean {
  return row.mark === "ok" && rowWords(row.text) !== rowWords(PROGRESS_COPY.next);
}

/** The words by which two rows say the same. */
export function rowWords(text: string): string {
  return text
    .toLowerCase()
    .replace(/\s+/g, " ")
    .replace(/[\s.,;:!?]+$/, "")
    .trim();
}

/**
 * Tests for presence, so an end time of 0 counts as ended.
 */
function hasEnded(step: OverlayStep): boolean {
  return step.endedAtMs !== undefined;
}

/**
 * Uses oneLine and not spokenLine: even the heartbeat counts as output and ends the opening line.
 */
function hasOutput(step: OverlayStep): boolean {
  return oneLine(step.streamingThought) !== "" || oneLine(step.thoughts) !== "";
}

function ownTitles(step: OverlayStep): boolean {
  return step.titles === "own";
}

/**
 * "Step 3" is generic, "Step 3 of the form" is not.
 */
function isGenericTitle(title: string): boolean {
  return /^step\s+\d+$/i.test(title);
}

/**
 * One thought per line. Blank lines and heartbeats are dropped, so narrationOf counts only lines
 * that say something.
 */
function finishedThoughts(step: OverlayStep): string[] {
  return (step.thoughts ?? "").split("\n").map(spokenLine).filter(Boolean);
}

/** The engine's heartbeat between two steps; it says nothing to a person. */
const LIVENESS_LINE = /^looking at the screen and deciding the next step\b/i;

function spokenLine(text: string | undefined): string {
  const line = cleanLine(text);
  return LIVENESS_LINE.test(line) ? "" : line;
}

function cleanLine(text: string | undefined): string {
  return noEllipsis(oneLine(text));
}

function oneLine(text: string | undefined): string {
  return (text ?? "")
    .replace(/\p{Cc}/gu, " ")
    .replace(/\s+/g, " ")
    .trim();
}

/** Trailing dots read as hesitation on a line that is replaced a moment later; inside a text they become punctuation. */
function noEllipsis(text: string): string {
  return text
    .replace(/\.{2,}/g, "…")
    .replace(/^\s*…[\s…]*/, "")
    .replace(/\s*…[\s…]*/g, (dots, at: number, whole: string) => {
      // "looking... Found it..." becomes "looking. Found it": a capital after the dots makes a
      // full stop, and dots with nothing after them vanish. Before a small letter they become a
      // comma, and after punctuation just a space.
      const next = whole.slice(at + dots.length);
      if (!next) return "";
      if (/[,.;:!?]$/.test(whole.slice(0, at))) return " ";
      return /^\p{Lu}/u.test(next) ? ". " : ", ";
    })
    .trim();
}

function clip(text: string, max: number): string {
  if (text.length <= max) return text;
  const start = text.slice(0, max);
  const space = start.lastIndexOf(" ");
  // Cuts at the last space only when it lies beyond 60 percent of the limit, past index 84 of 140;
  // otherwise one long word would cost too much of the text, and it is cut in the middle.
  return noEllipsis((space > 0.6 * max ? start.slice(0, space) : start).replace(/[\s,;:–—-]+$/, ""));
}

function tail(text: string, max: number): string {
  if (text.length <= max) return text;
  const end = text.slice(-max);
  // Skips to the first space, so the result does not open with half a word. If the first 30
  // characters hold none, space is -1 and the slice starts at 0, keeping everything.
  const space = end.slice(0, 30).indexOf(" ");
  return noEllipsis(end.slice(space + 1));
}

function sentenceCase(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

const FILLER_WORDS = new Set(
  `now closely again still just currently carefully slowly quickly once more also too very really here there next first
  then already right away back the a an on to of for in at by with from into onto up over through about as and or so but
  i im ill ive id we me my our us you your it its this that these those is are am be being been will going let lets can
  do doing okay ok`.split(/\s+/),
);
/**
 * These may stand capitalised inside a sentence without being names.
 */
const FIRST_PERSON = new Set(["i", "im", "ill", "ive", "id"]);

interface LineWord {
  w: string;
  /** Names something in particular: a number, a name, or words quoted from the screen. */
  detail: boolean;
}

function lineWords(line: string): LineWord[] {
  // A single quote opens a quotation only when no letter or digit stands before it, and closes one
  // only when none follows, so the apostrophe in "it's" does neither.
  const quotes = [...line.matchAll(/"[^"]*"|“[^”]*”|(?<![\p{L}\p{N}])['‘].*?['’](?![\p{L}\p{N}])/gu)].map(
    (quote) => [quote.index, quote.index + quote[0].length - 1] as const,
  );
  let end = 0;
  return [...line.matchAll(/[\p{L}\p{N}]+(?:['’][\p{L}\p{N}]+)*/gu)].map(({ 0: word, index }) => {
    // `end` is where the word before stopped. A capital after a full stop proves no name, whereas
    // "Tuesday" in "Open the chart for Tuesday." is one.
    const startsSentence = end === 0 || /[.!?]/.test(line.slice(end, index));
    end = index + word.length;
    const w = word.toLowerCase().replace(/['’]/g, "");
    const name = /^\p{Lu}/u.test(word) && !startsSentence && !FIRST_PERSON.has(w);
    const quoted = quotes.some(([from, to]) => index > from && index < to);
    return { w, detail: name || quoted || /\p{N}/u.test(word) };
  });
}

/** Whether a line says nothing beyond the title: only its words, and filler. */
function restatesTitle(line: string, title: string): boolean {
  return onlyTitleAndFiller(lineWords(line), title);
}

function onlyTitleAndFiller(said: LineWord[], title: string): boolean {
  const left = lineWords(title).map(({ w }) => w);
  return said.every(({ w, detail }) => {
    const at = left.indexOf(w);
    // Filler that carries a detail still counts as news: "here" is a filler word, but not when it
    // is quoted.
    if (at < 0) return !detail && FILLER_WORDS.has(w);
    // Each title word is used up once. Against "Open the chart", a second "chart" finds no match,
    // is no filler, and makes the line count as new.
    left.splice(at, 1);
    return true;
  });
}

/** The last word of a line still being written may yet grow into another. */
function mayYetRestate(partial: string, title: string): boolean {
  const words = lineWords(partial);
  // "Open the ch" is judged by "Open the" alone, because "ch" may become "chart". After closing
  // punctuation the last word is complete and counts.
  return onlyTitleAndFiller(/[\p{L}\p{N}]$/u.test(partial) ? words.slice(0, -1) : words, title);
}

/** 0 stands for no text. */
function signature(text: string): number {
  return text ? fnv1a(text) : 0;
}
