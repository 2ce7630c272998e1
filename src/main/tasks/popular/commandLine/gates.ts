// An engine refuses a flag that it doesn't know, so newer features go only to one that is known to be new enough.
import type { PopularTaskId } from "../../../../shared/runs/popularTasks.ts";
import { CHART_SCOPE_TASKS } from "./chartScope.ts";
import { type TaskParams, without } from "./params.ts";

const KNOWN_LINKS_MIN_ENGINE = "0.3.53";
const VISIT_SLOT_MIN_ENGINE = "0.3.82";
const CHART_SCOPE_MIN_ENGINE = "0.3.92";
const RECORD_BLOCK_MIN_ENGINE = "0.3.93";

const GATES: { tasks: PopularTaskId[]; minEngine: string; keys: string[] }[] = [
  { tasks: ["sync-calendar"], minEngine: KNOWN_LINKS_MIN_ENGINE, keys: ["knownLinks"] },
  { tasks: ["write-note"], minEngine: VISIT_SLOT_MIN_ENGINE, keys: ["visitDate", "visitTime"] },
  { tasks: [...CHART_SCOPE_TASKS], minEngine: CHART_SCOPE_MIN_ENGINE, keys: ["chartScope"] },
  {
    tasks: ["read-record"],
    minEngine: RECORD_BLOCK_MIN_ENGINE,
    keys: ["appointmentDate", "appointmentTime", "appointmentColumn"],
  },
];

/** The parameters that the running engine understands. A chart read gets a scope unless its caller wants none. */
export function gateParams(
  taskId: PopularTaskId,
  params: TaskParams,
  engineAtLeast: (version: string) => boolean,
): TaskParams {
  const wanted = CHART_SCOPE_TASKS.has(taskId) ? { ...params, chartScope: params.chartScope ?? true } : params;
  const closed = GATES.filter(({ tasks, minEngine }) => tasks.includes(taskId) && !engineAtLeast(minEngine));
  return without(wanted, ...closed.flatMap(({ keys }) => keys));
}
