import { port } from "../base/port.ts";

/** A run that is about to drive the screen. */
export interface ScreenRun {
  /**
   * Where the engine will look for the answers of the capture shield. Null when the run's caller opened a shield of its
   * own: the shield's lines are then the caller's, and the watch leaves them alone.
   */
  protectFile: string | null;
  /** Adds text to the run's kept standard error; whoever writes lines ends them. */
  journal(text: string): void;
}

export interface RunWatch {
  /** What the engine must know of the watch. The run's own settings may overrule it. */
  env: Record<string, string>;
  /** Sees every line of the engine's standard error as it comes; true keeps the line from the run's caller. */
  takeLine(line: string): boolean;
  /** Called once, when the engine has ended or could not start. */
  end(): void;
}

const unwatched: RunWatch = { env: {}, takeLine: () => false, end: () => {} };

/** Lets the overlay watch a run that drives the screen: what the engine must know, and the lines it takes for itself. */
export const watchScreenRun = port<[run: ScreenRun], RunWatch>(() => unwatched);
