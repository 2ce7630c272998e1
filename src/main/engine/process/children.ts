import type { ChildProcess } from "node:child_process";
import { killProcessTree } from "../../platform/processes.ts";

/** Why the program itself ended a run: a person stopped it, or took it over to teach. */
export type CancelReason = "user" | "teach";

/** One engine command from its call to its child's end. The child is missing until it is started. */
export interface InflightRun {
  child?: ChildProcess;
  cancelled: CancelReason | null;
  readonly whenCancelled: Promise<void>;
}

/** Each run, with how to cancel it and how to stop listening for its own stop. */
const inflight = new Map<InflightRun, { cancel(reason: CancelReason): void; forget(): void }>();
const runtimeChildren = new Set<ChildProcess>();

/** `stop` ends this run alone, as a person's stop would. */
export function enterRun(stop?: AbortSignal): InflightRun {
  const { promise, resolve } = Promise.withResolvers<void>();
  const run: InflightRun = { cancelled: null, whenCancelled: promise };
  const cancel = (reason: CancelReason) => {
    run.cancelled ??= reason;
    resolve();
    if (run.child) killProcessTree(run.child);
  };
  const stopped = () => cancel("user");
  inflight.set(run, { cancel, forget: () => stop?.removeEventListener("abort", stopped) });
  if (stop?.aborted) stopped();
  else stop?.addEventListener("abort", stopped);
  return run;
}

export function leaveRun(run: InflightRun): void {
  inflight.get(run)?.forget();
  inflight.delete(run);
}

/** How many engine commands are going on. */
export function inflightChildCount(): number {
  return inflight.size;
}

/**
 * Ends every engine command; one that is still being prepared doesn't start any more. Answers how many there were. They
 * count until they are gone, so that a second call tries again.
 */
export function killAllInflightChildren(reason: CancelReason = "user"): number {
  for (const { cancel } of inflight.values()) cancel(reason);
  return inflight.size;
}

/** Says that the program ends this child itself, and why; the first reason counts. */
export function noteCancelledChild(child: ChildProcess, reason: CancelReason): void {
  for (const run of inflight.keys()) if (run.child === child) run.cancelled ??= reason;
}

/** Counts a child that runs from the engine's files without being an engine command, until it has closed. */
export function registerRuntimeChild(child: ChildProcess): void {
  runtimeChildren.add(child);
  const forget = () => runtimeChildren.delete(child);
  child.once("close", forget);
  child.on("error", () => child.pid === undefined && forget());
}

export function runtimeChildCount(): number {
  return runtimeChildren.size;
}

/** The program is ending: nothing that it started from the engine's files may stay behind. */
export function killEveryEngineChild(): void {
  killAllInflightChildren();
  for (const child of runtimeChildren) killProcessTree(child);
}
