import { enterRun, type InflightRun, leaveRun } from "../process/children.ts";

export class StoppedBeforeStartError extends Error {
  constructor() {
    super("The agent was stopped before it began.");
  }
}

interface TurnRules {
  /** Stops this work alone. */
  stop?: AbortSignal;
  /** Goes on from the wish for the mouse to the engine's start; answers how to end it. */
  whileWaiting?(): () => void;
}

/** Two engines on one mouse would click into each other's work, so each waits for the one before. */
export class MouseTurn {
  static #free: Promise<unknown> = Promise.resolve();
  readonly #rules: TurnRules;
  #end: (() => void) | null = null;
  /** Counts as an engine run until the engine does: whoever stops the agent, or quits, stops what waits as well. */
  #standIn: InflightRun | null = null;
  #endWaiting: (() => void) | undefined;

  constructor(rules: TurnRules = {}) {
    this.#rules = rules;
  }

  async take(): Promise<void> {
    if (this.#end) return;
    const before = MouseTurn.#free;
    const { promise, resolve } = Promise.withResolvers<void>();
    // Whoever leaves the line early lets nobody past those who stood before.
    MouseTurn.#free = promise.then(() => before);
    this.#end = resolve;
    this.#standIn = enterRun(this.#rules.stop);
    this.#endWaiting = this.#rules.whileWaiting?.();
    await Promise.race([before, this.#standIn.whenCancelled]);
    this.#refuseIfStopped();
  }

  /** The engine starts right after this. */
  use(): void {
    this.#refuseIfStopped();
    this.#dropStandIn();
  }

  free(): void {
    this.#dropStandIn();
    this.#end?.();
    this.#end = null;
  }

  #refuseIfStopped(): void {
    if (this.#standIn?.cancelled) throw new StoppedBeforeStartError();
  }

  #dropStandIn(): void {
    if (this.#standIn) leaveRun(this.#standIn);
    this.#standIn = null;
    this.#endWaiting?.();
    this.#endWaiting = undefined;
  }
}
