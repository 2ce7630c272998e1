/** What a person can do with a correction: switch it off, put it back on trial, and have it checked. */

import { coreJobOfPlannerTask } from "../../../shared/runs/coreJobs.ts";
import type { PopularTaskId } from "../../../shared/runs/popularTasks.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import { log, messageOf } from "../../base/log.ts";
import { isLiveCallOverlayActive } from "../../overlay/side/liveCall.ts";
import { readEnvelope } from "../../preferences/envelope.ts";
import { DEMO_ROW_PREFIX, noteCheckArmed, noteReinstated } from "../../preferences/ledgers/adjustments.ts";
import { updatePref } from "../../preferences/store.ts";

/** These only read, and need no patient. Every other job's check waits for a run that a person starts. */
const CHECK_LAUNCHABLE: { taskId: PopularTaskId; params: Record<string, string> }[] = [
  { taskId: "sync-calendar", params: { date: "today" } },
  { taskId: "find-overdue", params: { months: "6" } },
];

const WHY_NO_CHECK = { deleted: "deleted", active: "already_in_use", disabled: "not_checkable" };

type Refused = { ok: false; reason: string };

export function setAdjustmentState(
  prefId: string,
  action: "revert" | "reinstate",
): { ok: true; state: "auto-reverted" | "unchecked" } | Refused {
  if (prefId.startsWith(DEMO_ROW_PREFIX)) return refused("demo_version");
  const status = action === "revert" ? "disabled" : "trial";
  const changed = updatePref({ clinicId: readEnvelope().clinic_id, prefId, status });
  if (!changed.ok && changed.reason !== "no_change") return changed;
  if (action === "revert") return { ok: true, state: "auto-reverted" };
  noteReinstated(prefId);
  return { ok: true, state: "unchecked" };
}

/** Answers as soon as the run is started or armed. The settle card at its end asks the person. */
export function runAdjustmentCheck(
  prefId: string,
  { humanAtInvoke = false } = {},
): { ok: true; taskId: string; jobLabel: string; armed?: true } | Refused {
  if (prefId.startsWith(DEMO_ROW_PREFIX)) return refused("demo_version");
  const { clinic_id: clinicId, preferences } = readEnvelope();
  if (!clinicId) return refused("no_clinic");
  const rule = preferences.find(({ pref_id }) => pref_id === prefId);
  if (!rule) return refused("not_found");
  if (rule.status !== "trial") return refused(WHY_NO_CHECK[rule.status]);
  const job = coreJobOfPlannerTask(rule.scope.task_id);
  if (!job) return refused("not_a_core_job");
  if (!job.engineConsultsAdjustments) return refused("job_ignores_corrections");
  const adapterId = adapterRegistry.resolveAdapterIdForPms(rule.scope.pms_id);
  if (!adapterId) return refused("no_adapter");
  const adapter = adapterRegistry.get(adapterId);
  if (!adapter.runCuaPopularTask) return refused("unsupported");

  const accepted = { ok: true, taskId: job.tarnelTaskId, jobLabel: job.label } as const;
  const launch = CHECK_LAUNCHABLE.find(({ taskId }) => taskId === job.tarnelTaskId);
  // A call's card couldn't ask how it came out.
  if (!launch || isLiveCallOverlayActive()) {
    noteCheckArmed(prefId);
    return { ...accepted, armed: true };
  }
  const options = { trialPrefId: prefId, ...(humanAtInvoke && { humanAtInvoke }) };
  adapter
    .runCuaPopularTask(launch.taskId, { ...launch.params }, undefined, options)
    .catch((error) => log("adjustments", `check run failed: ${messageOf(error)}`));
  return accepted;
}

function refused(reason: string): Refused {
  return { ok: false, reason };
}
