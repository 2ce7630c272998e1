import type { OverlayStep } from "../../../shared/chrome/overlayState.ts";
import type { RunDelta } from "../../../shared/runs/popularTasks.ts";
import { stepOutcomeForChat } from "../../../shared/runs/stepOutcome.ts";
import { accumulateThoughts, translateLine } from "../../engine/output/sentences.ts";
import { parseStepEvent, parseThoughtDelta, type StepEvent } from "../../engine/output/stepLines.ts";

interface TimelineRules {
  /** The step under which the engine works, named for the person. */
  id: string;
  title: string;
  /** Shows the engine's single steps under it, and its thoughts while they come. */
  showsTurns: boolean;
  show: (steps: OverlayStep[]) => void;
  /** Hears of each step and each finished thought, for a page that follows the run. */
  tell?: (delta: RunDelta) => void;
}

/** Turns the engine's lines into the steps and thoughts that a person sees. */
export class StepTimeline {
  /** The number of the engine's latest step. */
  lastStep: number | null = null;
  /** While the engine asks the person, its thoughts are dropped. */
  asking = false;
  readonly #rules: TimelineRules;
  #started = false;
  /** What is over, in its order. */
  #past: OverlayStep[] = [];
  /** The work itself until the engine's first step, then the step that it is at; none between two of them. */
  #current: OverlayStep | null = null;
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
    this.#started = true;
    this.#past = [...before];
    this.#current = { id, title, startedAtMs: Date.now(), thoughts: this.#early };
    this.#show();
  }

  /** Shows nothing from now on. */
  close(): void {
    this.#closed = true;
  }

  read(line: string): void {
    const event = this.#rules.showsTurns ? parseStepEvent(line) : null;
    if (event) this.#noteEvent(event);
    else if (!this.asking) this.#noteThought(line);
  }

  addAnswer(question: string, answer: string): void {
    const now = Date.now();
    const id = `question-${this.#past.length}`;
    const summary = `You answered: ${answer}`;
    this.#past.push({ id, kind: "question", title: question, startedAtMs: now, endedAtMs: now, summary });
    this.#show();
  }

  #noteEvent({ n, phase, title, titles, summary = "" }: StepEvent): void {
    this.lastStep = n;
    if (!this.#started) return;
    const step = { kind: "step", n, ...(title && { title }) } as const;
    if (phase === "start") {
      if (this.#inTurns) this.#endTurn({});
      else if (this.#current) this.#past.push(this.#current);
      this.#inTurns = true;
      this.#current = { id: `turn-${n}`, title: `Step ${n}`, startedAtMs: Date.now(), ...(titles && { titles }) };
      this.#rules.tell?.({ ...step, phase });
    } else if (phase === "end") {
      const { outcome, ...words } = stepOutcomeForChat(summary);
      if (this.#inTurns) this.#endTurn({ ...words, ...(outcome !== "ok" && { outcome }) });
      this.#rules.tell?.({ ...step, phase, outcome, ...words });
    } else {
      if (title && this.#inTurns && this.#current) this.#current = { ...this.#current, title };
      this.#rules.tell?.({ ...step, phase: "title" });
    }
    this.#show();
  }

  #endTurn(outcome: Partial<OverlayStep>): void {
    if (this.#current) this.#past.push({ ...this.#current, ...outcome, endedAtMs: Date.now() });
    this.#current = null;
  }

  #noteThought(line: string): void {
    const thinking = this.#rules.showsTurns ? parseThoughtDelta(line) : null;
    const sentence = translateLine(line);
    if (thinking !== null) this.#addToStep({ streamingThought: thinking });
    else if (!this.#started) this.#early = accumulateThoughts(this.#early, line);
    else if (sentence) {
      this.#rules.tell?.({ kind: "thought", text: sentence });
      this.#addToStep({ thoughts: accumulateThoughts(this.#current?.thoughts ?? "", line), streamingThought: "" });
    }
  }

  #addToStep(thought: Partial<OverlayStep>): void {
    if (!this.#current) return;
    this.#current = { ...this.#current, ...thought };
    this.#show();
  }

  #show(): void {
    if (!this.#closed) this.#rules.show(this.#current ? [...this.#past, this.#current] : [...this.#past]);
  }
}
