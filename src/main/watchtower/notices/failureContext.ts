// What a failure pane says of its report, and so what the person can do about it.

import type { ErrorState } from "../../../shared/chrome/overlayState.ts";
import type { AutoTicketReport } from "../../../shared/runs/failure.ts";

type PaneReport = Pick<AutoTicketReport, "teachable" | "bundleFiled" | "reported">;

export function withFailureContext(state: ErrorState, { teachable, bundleFiled, reported }: PaneReport): ErrorState {
  return { ...state, failureClass: teachable ? "teachable" : "infra", bundleFiled, reported };
}

/** For a task that takes no corrections: without a class the pane offers none. */
export function withRefusedCorrection(state: ErrorState, report?: PaneReport | null): ErrorState {
  const { failureClass: _, ...pane } = report ? withFailureContext(state, report) : state;
  return { ...pane, noFixReason: "unknown-job" };
}
