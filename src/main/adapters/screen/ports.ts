import { port } from "../../base/port.ts";
import type { OverlayHandle } from "../../overlay/ownerHandle.ts";

/** A run as corrections and verdicts know it. */
export interface ScreenJobRun {
  overlay: OverlayHandle;
  pmsId: string;
  taskId: string;
  plannerTaskId: string;
  displayName: string;
  runId: string;
  receiptId: null;
  observed: [];
}

/** A run that tried out a correction and went well. */
export interface CheckedRun extends ScreenJobRun {
  taskLabel: string;
  isRead: true;
  riskClass: "read";
  /** The preference that was tried. */
  checking: string;
  checkingInEffect: boolean;
  /** Null when the engine did not say what it applied. */
  checkingApplied: boolean | null;
}

export interface FailedRun extends ScreenJobRun {
  adapterId: null;
  /** Shows the run's failure pane again. */
  repaintFailure: () => void;
}

/** Asks the person whether a run that tried out a correction came out right. */
export const runSettleFlow = port<[run: CheckedRun], Promise<void>>(async () => {});

/** Lets the person correct the run that has just failed. */
export const offerCorrection = port<[run: FailedRun], void>(() => {});

/** Forgets what a person wanted to correct in an earlier run. */
export const discardArmedCorrection = port<[], void>(() => {});
