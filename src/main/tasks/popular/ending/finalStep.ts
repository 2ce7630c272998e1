// What follows every run that took the machine, however it ended. The next run may have begun by now, so nothing here
// touches the screen, or a file that isn't this run's own.
import { SKILL_TRUST_LEVELS } from "../../../../shared/runs/lane.ts";
import type { PopularTaskResult } from "../../../../shared/runs/popularTasks.ts";
import { log, messageOf } from "../../../base/log.ts";
import { readEnvelope } from "../../../preferences/envelope.ts";
import { bumpApplied } from "../../../preferences/ledgers/applied.ts";
import { followCorrection } from "../../../preferences/standDown.ts";
import { enqueueFleetEvent, type FleetEventDraft } from "../../../watchtower/fleetQueue.ts";
import { captureValidationBundle } from "../../../watchtower/validation/validationCapture.ts";
import type { PopularTaskRunConfig } from "../config.ts";
import type { TaskRun } from "../TaskRun.ts";

/** Without a result for a run that couldn't start its engine. */
export async function finalStep(run: TaskRun, result: PopularTaskResult | undefined): Promise<void> {
  const { success = false, partial = false, mode, skill, receiptId } = result ?? {};
  run.files.discard();
  run.tell({ kind: "done", success });
  countOutcome(run.cfg, {
    code: mode ?? (success ? "succeeded" : "failed"),
    ok: success,
    partial,
    duration_bucket: durationBucket((run.workEndedAtMs ?? Date.now()) - run.startedAtMs),
    skill_trust: SKILL_TRUST_LEVELS.find((level) => level === skill?.trust),
  });

  const { prefsInEffect = [], prefsApplied } = run.job ?? {};
  if (!success || prefsInEffect.length === 0) return;
  bumpApplied(prefsInEffect, receiptId);
  if (prefsApplied)
    for (const prefId of new Set(prefsInEffect)) followCorrection(prefId, prefsApplied.includes(prefId));
  if (run.journalRunId) await captureForValidation(run.journalRunId);
}

export function countOutcome(
  { pmsId, taskId }: PopularTaskRunConfig,
  outcome: Omit<FleetEventDraft, "source" | "kind">,
): void {
  void enqueueFleetEvent({ source: "cua_task", kind: "task_outcome", pms_id: pmsId, task_id: taskId, ...outcome });
}

function durationBucket(ms: number): FleetEventDraft["duration_bucket"] {
  return ms < 10_000 ? "lt10s" : ms < 60_000 ? "b10_60s" : ms < 300_000 ? "b1_5m" : "gt5m";
}

async function captureForValidation(journalRunId: string): Promise<void> {
  try {
    const capture = await captureValidationBundle(journalRunId, { clinicId: readEnvelope().clinic_id ?? "unknown" });
    log("validation", capture.captured ? `captured ${capture.commandId}` : capture.reason);
  } catch (error) {
    log("validation", `capture skipped: ${messageOf(error)}`);
  }
}
