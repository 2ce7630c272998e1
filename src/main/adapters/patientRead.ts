// What every read of one patient's chart or record makes of the run that brought it.
import type { PopularTaskResult } from "../../shared/runs/popularTasks.ts";
import { PERHAPS_ANOTHERS } from "../engine/rows/record/whoseChart.ts";

/** What it rejects with when it was stopped. Callers tell a stop from a failure by its name. */
export function chartReadStopped({ cancelReason }: PopularTaskResult): Error {
  const why = cancelReason === "teach" ? " — the screen was handed to teaching" : "";
  return Object.assign(new Error(`Chart sync was cancelled by user${why}.`), { name: "CUACancelledError" });
}

/** What was read stays: only a person can tell whose it is. */
export function withOwnerWarning<Read extends { partial?: true; partialNote?: string }>(
  read: Read,
  { perhapsAnothers }: PopularTaskResult,
): Read {
  if (!perhapsAnothers) return read;
  return { ...read, partial: true, partialNote: [PERHAPS_ANOTHERS, read.partialNote].filter(Boolean).join(" ") };
}
