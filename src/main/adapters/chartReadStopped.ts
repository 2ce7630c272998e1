import type { PopularTaskResult } from "../../shared/runs/popularTasks.ts";

/** What a read of one patient rejects with when it was stopped. Callers tell a stop from a failure by its name. */
export function chartReadStopped({ cancelReason }: PopularTaskResult): Error {
  const why = cancelReason === "teach" ? " — the screen was handed to teaching" : "";
  return Object.assign(new Error(`Chart sync was cancelled by user${why}.`), { name: "CUACancelledError" });
}
