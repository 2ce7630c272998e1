// A routine is a small job that only reads the screen, described by a brief: one day's schedule, or a few charts.

import type { ScopedScreenResult } from "../../../shared/channels/clinic/runs.ts";
import type { PMSAdapter } from "../../../shared/records/adapter.ts";
import { type DeltaSender, sendDelta } from "../popular/stream/popularTaskEvents.ts";
import { Routine, type RoutineBrief } from "./Routine.ts";
import { readCharts } from "./readCharts.ts";
import { readSchedule } from "./readSchedule.ts";

/** `page` hears of the routine's runs under the brief's id, and "done" once. */
export async function runScopedScreenTask(
  adapter: PMSAdapter,
  brief: RoutineBrief,
  page: DeltaSender,
): Promise<ScopedScreenResult> {
  const startedAt = Date.now();
  const outcome = await carryOut(adapter, brief, page);
  sendDelta(page, { runId: brief.runId, kind: "done", success: outcome.status === "done" });
  return { ...outcome, durationMs: Date.now() - startedAt };
}

async function carryOut(
  adapter: PMSAdapter,
  brief: RoutineBrief,
  page: DeltaSender,
): Promise<Omit<ScopedScreenResult, "durationMs">> {
  const refusal = (detail: string) => ({ status: "failed" as const, detail, steps: 0 });
  if (brief.readOnly !== true || "allowWrite" in brief) return refusal("Routines only read the screen.");
  const runTask = adapter.runCuaPopularTask?.bind(adapter);
  if (!runTask) return refusal(`${adapter.descriptor.displayName} can't be read for routines on this version yet.`);

  using routine = new Routine(brief, runTask, page);
  const read = await (brief.kind === "read-schedule" ? readSchedule(routine) : readCharts(routine, adapter));
  const { steps, receiptId } = routine;
  return { ...read, steps, ...(receiptId && { receiptId }) };
}
