let committing = false;
let interruption: string | null = null;

/** The program is about to be installed anew over itself: nothing may start from the engine's files. */
export function beginRepairCommit(): void {
  committing = true;
  interruption = null;
}

export function endRepairCommit(): void {
  committing = false;
  interruption = null;
}

export function isRepairCommitting(): boolean {
  return committing;
}

/** A person needs the program after all. The first reason counts, and only while a repair commits. */
export function interruptRepairCommit(reason: string): void {
  if (committing) interruption ??= reason;
}

export function repairCommitInterruption(): string | null {
  return interruption;
}
