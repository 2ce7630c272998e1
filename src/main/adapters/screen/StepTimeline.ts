import type { OverlayStep } from "../../../shared/overlayState.ts";
import { accumulateThoughts, translateLine } from "../../engine/output/sentences.ts";
import { parseStepEvent, parseThoughtDelta, type StepEvent } from "../../engine/output/stepLines.ts";

interface TimelineRules {
  /** The step under which the engine works, named for the person. */
  id: string;
  title: string;
  /** Shows the engine's single steps under it, and its thoughts while they come. */
  showsTurns: boolean;
  show: (steps: OverlayStep[]) => void;
}

/** Turns the engine's lines into the steps and thoughts that a person sees. */
export class StepTimeline {
  /** The number of the engine's latest step. */
  lastStep: number | null = null;
  readonly #rules: TimelineRules;
  #before: OverlayStep[] = [];
  #work: OverlayStep | null = null;
  #turns: OverlayStep[] = [];
  #turn: OverlayStep | null = null;
  #inTurns = false;
  /** Thoughts from before there was a step to show them in. */
  #early = "";
  #closed = false;

  constructor(rules: TimelineRules) {
    this.#rules = rules;
  }

  /** The engine is at work; `before` are the steps that led here. */
  start(before: OverlayStep[] = []): void {
    const { id, title } = this.#rules;
    this.#before = before;
    this.#work = { id, title, startedAtMs: Date.now(), thoughts: this.#early };
    this.#show();
  }

  /** Shows nothing from now on. */
  close(): void {
    this.#closed = true;
  }

  read(line: string): void {
    const { showsTurns } = this.#rules;
    const event = showsTurns ? parseStepEvent(line) : null;
    const thinking = showsTurns ? parseThoughtDelta(line) : null;
    if (event) this.#noteEvent(event);
    else if (thinking !== null) this.#addToStep({ streamingThought: thinking });
    else if (!this.#work) this.#early = accumulateThoughts(this.#early, line);
    else if (translateLine(line)) {
      const thoughts = accumulateThoughts((this.#turn ?? this.#work).thoughts ?? "", line);
      this.#addToStep({ thoughts, streamingThought: "" });
    }
  }

  #noteEvent({ n, phase, title, titles, summary }: StepEvent): void {
    this.lastStep = n;
    if (!this.#work) return;
    if (phase === "start") {
      this.#endTurn({});
      this.#inTurns = true;
      this.#turn = { id: `turn-${n}`, title: `Step ${n}`, startedAtMs: Date.now(), ...(titles && { titles }) };
    } else if (phase === "end") {
      this.#endTurn(summary ? { summary } : {});
    } else if (title && this.#turn) {
      this.#turn = { ...this.#turn, title };
    }
    this.#show();
  }

  #endTurn(outcome: Partial<OverlayStep>): void {
    if (this.#turn) this.#turns.push({ ...this.#turn, ...outcome, endedAtMs: Date.now() });
    this.#turn = null;
  }

  /** Between two of its steps the engine has no step to think in. */
  #addToStep(thought: Partial<OverlayStep>): void {
    if (this.#turn) this.#turn = { ...this.#turn, ...thought };
    else if (this.#work && !this.#inTurns) this.#work = { ...this.#work, ...thought };
    else return;
    this.#show();
  }

  #show(): void {
    if (this.#closed || !this.#work) return;
    this.#rules.show([...this.#before, this.#work, ...this.#turns, ...(this.#turn ? [this.#turn] : [])]);
  }
}
