/** What Open Dental's numbers for the state of a procedure mean. */
export const PROC_STATUS_TP = 1;
export const PROC_STATUS_C = 2;
export const PROC_STATUS_EC = 3;
/** There before, and done elsewhere. */
export const PROC_STATUS_EO = 4;
export const PROC_STATUS_DELETED = 6;
export const PROC_STATUS_CN = 7;
/** Planned, in a treatment plan that isn't the active one. */
export const PROC_STATUS_TPI = 8;

/** Planned, done in this visit, or there before. */
export function procStatusFor(status: unknown): number {
  if (status === "planned") return PROC_STATUS_TP;
  return status === "completed" ? PROC_STATUS_C : PROC_STATUS_EC;
}

/** What a finding's label says of its state. What was there before needs no word. */
export function stateSuffix(procStatus: number): string {
  if (procStatus === PROC_STATUS_TP) return " — planned (TP)";
  if (procStatus === PROC_STATUS_C) return " — completed this visit (C)";
  return procStatus === PROC_STATUS_CN ? " — condition (Cn)" : "";
}
