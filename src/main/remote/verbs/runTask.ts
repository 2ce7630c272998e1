// One task on one named workstation, to reproduce a fault or to prove a fix. Its rules stand in `../task/`.
import { namesThisMachine } from "../arguments.ts";
import { parseRunTaskArgs } from "../task/request.ts";
import { startRemoteTask } from "../task/start.ts";
import { type Answer, acked, type Call, done, failed } from "../verb.ts";

export function runTask({ commandId, args, machineLabel, answerLater }: Call): Answer {
  const parsed = parseRunTaskArgs(args);
  if (!parsed.ok) return failed(parsed.error);
  if (!namesThisMachine(args, machineLabel)) return failed("target_required");
  const { label, taskId: task_id, adapterId: adapter_id } = parsed.req;
  const started = startRemoteTask(parsed.req, commandId, (outcome) =>
    answerLater(done({ ...outcome, machine_label: machineLabel })),
  );
  return started.ok ? acked({ accepted: true, label, task_id, adapter_id }) : failed(started.error, { label, task_id });
}
