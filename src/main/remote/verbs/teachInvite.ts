// Invites the clinic to show a job. The web app hears it as it hears of a failed run that can be taught.
import { IPC } from "../../../shared/channels/index.ts";
import { cuaRunFailedPayloadSchema, type RunFailedNotice } from "../../../shared/channels/upkeep/watchtower.ts";
import { numberIn } from "../../../shared/json.ts";
import { type CuaFailure, makeFailure } from "../../../shared/runs/failure.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { slugArg } from "../arguments.ts";
import { type Answer, type Call, done, failed } from "../verb.ts";

export function teachInvite(call: Call): Answer {
  const { args } = call;
  const taskId = slugArg(args.task_id ?? args.taskId);
  if (!taskId) return failed("missing_task_id");
  const pmsId = slugArg(args.pms_id ?? args.pmsId);
  if (!pmsId) return failed("missing_pms_id");
  const failure = makeFailure(args.code, numberIn(args.step), args.detail);
  broadcast(IPC.EVENT_CUA_RUN_FAILED, buildTeachInviteNotice(call, { taskId, pmsId, failure }));
  return done({ invited: true, task_id: taskId, pms_id: pmsId, code: failure.code, step: failure.step });
}

function buildTeachInviteNotice(
  { commandId, machineLabel }: Call,
  job: { taskId: string; pmsId: string; failure: CuaFailure },
): RunFailedNotice {
  return cuaRunFailedPayloadSchema.parse({
    ...job,
    runId: `teach_invite_${commandId}`.slice(0, 128),
    errorCode: job.failure.code === "skill_absent" ? "skill_absent" : "escalation",
    machineLabel,
    teachable: true,
    userRequestedTeach: false,
    teachInvite: true,
  });
}
