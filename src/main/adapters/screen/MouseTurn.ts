import { enterRun, type InflightRun, leaveRun } from "../../engine/process/children.ts";
import { hearEscWhileWaiting } from "../../overlay/activity/escWhileWaiting.ts";

/** Two engines on one mouse would click into each other's work, so each waits for the one before. */
export class MouseTurn {
  static #free: Promise<void> = Promise.resolve();
  #end: (() => void) | null = null;
  /** Counts as an engine run until the engine does: whoever stops the agent, or quits, stops what waits as well. */
  #standIn: InflightRun | null = null;
  #stopHearingEsc = () => {};

  async take(): Promise<void> {
    if (this.#end) return;
    const before = MouseTurn.#free;
    const { promise, resolve } = Promise.withResolvers<void>();
    MouseTurn.#free = promise;
    this.#end = resolve;
    this.#standIn = enterRun();
    this.#stopHearingEsc = hearEscWhileWaiting();
    await before;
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
    if (this.#standIn?.cancelled) throw new Error("The agent was stopped before it began.");
  }

  #dropStandIn(): void {
    if (this.#standIn) leaveRun(this.#standIn);
    this.#standIn = null;
    this.#stopHearingEsc();
  }
}
