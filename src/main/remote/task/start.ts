// Starts a remote task as any other popular task, with two lines of its own in the run's trace.
import type { PopularTaskTrace } from "../../../shared/runs/popularTasks.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import { log, messageOf } from "../../base/log.ts";
import { isWrite } from "./fence.ts";
import { gateState, runTaskGateReason } from "./gate.ts";
import { detailCode, type RemoteTaskOutcome, runTaskOutcome, type TaskEnd } from "./outcome.ts";
import type { RemoteTaskRequest } from "./request.ts";

const TAG = "remote-task";

/** Doesn't wait for the task. Of one that has started, `onEnd` hears exactly once. */
export function startRemoteTask(
  req: RemoteTaskRequest,
  commandId: string,
  onEnd: (outcome: RemoteTaskOutcome) => void,
): { ok: true } | { ok: false; error: string } {
  const { label, taskId, adapterId, params, attended } = req;
  const refusal = runTaskGateReason(gateState(), req.minIdleS);
  if (refusal) return { ok: false, error: refusal };
  const adapter = adapterRegistry.all().find(({ descriptor }) => descriptor.id === adapterId);
  if (!adapter) return { ok: false, error: "unknown_adapter" };
  if (!adapter.runCuaPopularTask) return { ok: false, error: "task_unsupported" };

  const startedAtMs = Date.now();
  let runId: string | null = null;
  const trace = traceOf(req, commandId, (id) => {
    runId = id;
  });
  const outcomeOf = (result: TaskEnd["result"] = {}) =>
    runTaskOutcome({ label, runId, startedAtMs, endedAtMs: Date.now(), result });
  const run = async (): Promise<RemoteTaskOutcome> => {
    try {
      return outcomeOf(await adapter.runCuaPopularTask?.(taskId, params, undefined, { attended, remote: true, trace }));
    } catch (error) {
      const detail = messageOf(error);
      log(TAG, `label=${label} adapter threw (${detailCode(detail)})`);
      return { ...outcomeOf({ detail }), error: "adapter_threw" };
    }
  };
  log(TAG, `start label=${label} task=${taskId} adapter=${adapterId}`);
  run()
    .then(onEnd)
    .catch(() => {});
  return { ok: true };
}

function traceOf(req: RemoteTaskRequest, commandId: string, onRunId: (id: string) => void): PopularTaskTrace {
  const { label, taskId, adapterId, params } = req;
  const head = `[${TAG}] label=${label}`;
  const command = commandId.replace(/[\p{Cc}\s]+/gu, " ");
  return {
    preSpawnLines: [`${head} command=${command} task=${taskId} adapter=${adapterId} write=${isWrite(params)}`],
    onRunId,
    postRunLines: ({ exitCode, signal, timedOut, cancelled, success, partial, rows }) => [
      `${head} exit=${exitCode} signal=${signal ?? "none"} timed_out=${timedOut} cancelled=${cancelled} ` +
        `success=${success ?? "none"} partial=${partial ?? "none"} rows=${rows.length}`,
    ],
  };
}
