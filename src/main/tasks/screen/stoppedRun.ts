// What the last pane says of a run that didn't come to its end.
import type { PmsScreen } from "./pmsScreen.ts";

export const UNFINISHED = "The automation didn't finish.";

/** Nothing is filed of a run that a person stopped, but they can correct its job. */
export const STOPPED_RUN_REPORT = { teachable: true, bundleFiled: false, reported: false };

/** The program itself stops a run whose overlay can't be brought back. */
export function stoppedDetail({ overlay }: PmsScreen): string {
  return overlay.window.isDestroyed()
    ? "Corvane couldn't show the agent's work on screen, so it stopped the run."
    : "You stopped this run — it won't pick up where it left off.";
}
