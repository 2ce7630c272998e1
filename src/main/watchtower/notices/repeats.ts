// A failure that comes again is answered as it was before, and nobody is told twice. Each repeat renews its window.
import type { AutoTicketReport } from "../../../shared/runs/failure.ts";
import { failureSignature, type RunFailureInput } from "./failureClass.ts";
import { Recent } from "./Recent.ts";

const SAME_RUN_WINDOW_MS = 5000;
const REPORT_DEDUP_SIGNATURE_WINDOW_MS = 6 * 60_000;
const SIGNATURES_MAX = 16;

interface EarlierReport {
  /** As its notice names the run. */
  wireRunId: string;
  report: AutoTicketReport;
}

// A window's last millisecond is no longer part of it.
const lastRun = new Recent<EarlierReport>(1, SAME_RUN_WINDOW_MS - 1);
const signatures = new Recent<EarlierReport>(SIGNATURES_MAX, REPORT_DEDUP_SIGNATURE_WINDOW_MS - 1);

/** The report that this failure repeats: of the same run, or of another that failed in the same way. */
export function repeatedReport(input: RunFailureInput, now: number): EarlierReport | null {
  return renew(lastRun, input.runId, now) ?? renew(signatures, failureSignature(input), now);
}

export function rememberReport(input: RunFailureInput, report: EarlierReport, now: number): void {
  lastRun.store(input.runId, report, now);
  signatures.store(failureSignature(input), report, now);
}

function renew(reports: Recent<EarlierReport>, key: string, now: number): EarlierReport | null {
  const earlier = reports.get(key, now);
  if (earlier) reports.touch(key, now);
  return earlier;
}
