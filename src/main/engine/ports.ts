import type { CorrectionContext } from "../../shared/runs/failure.ts";
import { port } from "../base/port.ts";

/** A run that is about to drive the screen. */
export interface ScreenRun {
  /** Where the capture shield may answer the engine; the watch names it to the engine as CORVANE_CUA_PROTECT_FILE. */
  protectFile: string;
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

export const unwatched: RunWatch = { env: {}, takeLine: () => false, end: () => {} };

/** Lets the overlay watch a run that drives the screen: what the engine must know, and the lines it takes for itself. */
export const watchScreenRun = port<[run: ScreenRun], RunWatch>(() => unwatched);

/** The folder of a newer engine that was installed over the air; it goes before the engine shipped with the program. */
export const activeEngineFolder = port<[], string | null>(() => null);

/** The version of the engine in that folder. */
export const activeEngineVersion = port<[], string | null>(() => null);

/** Whether the engine's runtime passed its check after the program's start; waits until there is a verdict. */
export const runtimeHealthSettled = port<[], Promise<boolean>>(async () => true);

/** A run has failed for a module that could not be imported: the runtime may be damaged. */
export const runHadImportError = port<[stderrTail: string], void>(() => {});

/** What a person or the program needs the computer for just now, such as "overlay"; null when nothing. */
export const busyElsewhere = port<[], string | null>(() => null);

/** Has the person asked, at the run's end, what the agent should do differently; whether that will happen. */
export const armCorrectionForRunEnd = port<[run: CorrectionContext], boolean>(() => false);
