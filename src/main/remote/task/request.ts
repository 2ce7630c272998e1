// The task that an operator asks for.
import { isJsonObject, numberIn } from "../../../shared/json.ts";
import { POPULAR_TASK_IDS, type PopularTaskId } from "../../../shared/runs/popularTasks.ts";
import type { TaskParams } from "../../tasks/popular/commandLine/params.ts";
import { boolArg, type CommandArgs, isAbsent, slugArg, textArg } from "../arguments.ts";
import { patientFenceError } from "./fence.ts";

const RUN_TASK_TASK_IDS: PopularTaskId[] = [...POPULAR_TASK_IDS, "read-record", "identity-enrich"];
const RUN_TASK_MAX_IDLE_S = 86_400;
const ADAPTER_ID = /^[a-z0-9][a-z0-9-]{0,63}$/;

export interface RemoteTaskRequest {
  targetMachine: string;
  adapterId: string;
  taskId: PopularTaskId;
  params: TaskParams;
  testPatient: string | null;
  /** Somebody watches the run. */
  attended: boolean;
  /** How long nobody must have touched the workstation. */
  minIdleS: number;
  /** The operator's own name for the run. */
  label: string;
}

export function parseRunTaskArgs(
  args: CommandArgs,
): { ok: true; req: RemoteTaskRequest } | { ok: false; error: string } {
  const targetMachine = textArg(args.target_machine);
  if (!targetMachine) return { ok: false, error: "target_required" };

  const adapterId = textArg(args.adapter_id);
  const taskId = RUN_TASK_TASK_IDS.find((id) => id === textArg(args.task_id));
  const params = args.params ?? {};
  const label = isAbsent(args.label) ? "task" : slugArg(args.label);
  const attended = boolArg(args.attended, true);
  const minIdleS = idleSecondsArg(args.min_idle_s);
  if (
    !ADAPTER_ID.test(adapterId) ||
    !taskId ||
    !isJsonObject(params) ||
    !label ||
    attended === null ||
    minIdleS === null
  )
    return { ok: false, error: "bad_args" };

  const testPatient = textArg(args.test_patient) || null;
  const error = patientFenceError(taskId, params, testPatient);
  if (error) return { ok: false, error };
  const req = { targetMachine, adapterId, taskId, params: { ...params }, testPatient, attended, minIdleS, label };
  return { ok: true, req };
}

function idleSecondsArg(value: unknown): number | null {
  const seconds = isAbsent(value) ? 0 : numberIn(value);
  return seconds !== null && seconds >= 0 && seconds <= RUN_TASK_MAX_IDLE_S ? seconds : null;
}
