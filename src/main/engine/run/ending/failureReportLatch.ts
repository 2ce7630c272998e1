import type { AutoTicketReport } from "../../../../shared/runs/failure.ts";
import { within } from "../../../base/time/timing.ts";

export const FAILURE_REPORT_WAIT_MS = 5000;

/** Keeps what became of a failed run's report until its failure pane asks. */
export interface FailureReportLatch {
  onReport(report: AutoTicketReport | null): void;
  /** Waits for the report, but not longer than given; null when there is none. */
  read(timeoutMs?: number): Promise<AutoTicketReport | null>;
}

export function createFailureReportLatch(): FailureReportLatch {
  const { promise, resolve } = Promise.withResolvers<AutoTicketReport | null>();
  return {
    onReport: resolve,
    read: (timeoutMs = FAILURE_REPORT_WAIT_MS) => within(promise, timeoutMs, null),
  };
}
