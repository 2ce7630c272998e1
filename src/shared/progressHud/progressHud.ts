/*
 * Keeps the state behind the progress line and moves it on event by event without altering the
 * model passed in. A thinking event touches only the thinking fields; a running event has
 * deriveCurrent and doneRows read the steps and stamps the time where key or words changed.
 * progressHudView then weighs those stamps against each other to pick the live text, so nowMs must
 * come from one clock throughout.
 */
import type { OverlayState, OverlayStep } from "../chrome/overlayState.ts";
import { fnv1a } from "../fnv1a.ts";
import { deriveCurrent } from "./currentLine.ts";
import { doneRows, type ProgressDoneRow } from "./doneRows.ts";
import { PROGRESS_COPY, plainLine } from "./words.ts";

/** What the progress line at the bottom of the screen is made from, for one owner of the overlay. */
export interface ProgressHudModel {
  phase: "running" | "decision" | "ended";
  paused: boolean;
  done: ProgressDoneRow[];
  currentKey: string;
  currentTitle: string;
  /**
   * Start of the current key, not of the step: it moves again when the step ends and the line goes
   * on to the next.
   */
  currentSinceMs: number;
  narration: string;
  heardSig: number;
  /**
   * Time of the last change in words, including words heard but not shown.
   */
  narrationAtMs: number;
  thinkingActive: boolean;
  /**
   * 0 for no thinking text; otherwise the hash that tells a repeated text from a new one.
   */
  thinkingSig: number;
  thinkingAtMs: number;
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

/**
 * thinkingAtMs may be 0 here, as the cue also needs thinkingActive.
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
  // Lets a caller tell by identity whether there is anything to redraw.
  return JSON.stringify(next) === JSON.stringify(model) ? model : next;
}

export function progressHudView(model: ProgressHudModel): ProgressHudView {
  const { narration, thinkingAtMs } = model;
  // Any new word heard from the step hides the thinking cue until the thinking itself goes on.
  const thinking = model.thinkingActive && thinkingAtMs >= model.currentSinceMs && thinkingAtMs >= model.narrationAtMs;
  // Only the running phase is visible, though the other fields stay filled in.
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

function withThinking(model: ProgressHudModel, event: ProgressHudEvent & { type: "thinking" }): ProgressHudModel {
  const thinkingSig = signature(plainLine(event.text));
  // Repeats must not renew the time, or old thinking would cover words that came after it.
  if (thinkingSig === model.thinkingSig) return model;
  return { ...model, thinkingActive: thinkingSig !== 0, thinkingSig, thinkingAtMs: event.nowMs };
}

function withState(model: ProgressHudModel, event: ProgressHudEvent & { type: "state" }): ProgressHudModel {
  switch (event.kind) {
    case "running":
      // A running event without steps is read as an empty list, which clears the rows and returns
      // to the opening line.
      return withSteps(model, event.steps ?? [], event.pausedAtMs !== undefined, event.nowMs);
    case "question":
    case "settle":
    case "error":
      return { ...model, phase: "decision" };
    case "success":
      return { ...model, phase: "ended" };
    // Any other kind of state keeps the model, phase included.
    default:
      return model;
  }
}

function withSteps(model: ProgressHudModel, steps: OverlayStep[], paused: boolean, nowMs: number): ProgressHudModel {
  const { key, title, narration, heard } = deriveCurrent(steps);
  const heardSig = signature(heard);
  const keyChanged = key !== model.currentKey;
  // A new key counts as new words even when both steps have said nothing, so thinking from before
  // the change no longer shows.
  const wordsChanged = keyChanged || narration !== model.narration || heardSig !== model.heardSig;
  // Sets the phase back to running, which brings the line back after a decision or an ending. The
  // thinking fields pass through untouched.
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

/** 0 stands for no text. */
function signature(text: string): number {
  return text ? fnv1a(text) : 0;
}
