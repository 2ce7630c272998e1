import { z } from "zod";
import { CUA_TICKET_ERROR_CODES, cuaFailureSchema } from "../../runs/failure.ts";
import { cuaLaneSchema } from "../../runs/lane.ts";
import { event, everyPageOfOurs, request, webApp } from "../channel.ts";

export const WATCHTOWER_COMMAND_VERBS = [
  "pull_bundle",
  "update_now",
  "set_poll_hours",
  "collect_journal",
  "ping",
  "show_snippet",
  "teach_invite",
  "repair_runtime",
  "set_engine_warmup",
  "run_task",
] as const;
export type WatchtowerCommandVerb = (typeof WATCHTOWER_COMMAND_VERBS)[number];

const commandId = z.string().min(1).max(128).optional();

/** A command that the maker's operators relay through the web app. */
export const watchtowerCommand = z
  .object({
    $id: commandId,
    commandId,
    verb: z.enum(WATCHTOWER_COMMAND_VERBS),
    args: z.string().max(2000).nullish(),
    expires_at: z.string().max(64).nullish(),
  })
  .refine((command) => command.$id ?? command.commandId, { message: "command id required" });

export interface WatchtowerCommandResult {
  commandId: string;
  /** "acked": the result follows under the same id. */
  state: "done" | "failed" | "acked";
  result: Record<string, unknown>;
}

export const cuaRunFailedPayloadSchema = z.object({
  runId: z.string().min(1).max(128),
  taskId: z.string().min(1).max(64),
  pmsId: z.string().min(1).max(64),
  errorCode: z.enum(CUA_TICKET_ERROR_CODES),
  machineLabel: z.string().max(64),
  bundleId: z.string().min(1).max(200).optional(),
  teachable: z.boolean(),
  userRequestedTeach: z.boolean().optional(),
  userReported: z.boolean().optional(),
  teachInvite: z.boolean().optional(),
  failure: cuaFailureSchema.optional(),
  lane: cuaLaneSchema.optional(),
});
export type RunFailedNotice = z.infer<typeof cuaRunFailedPayloadSchema>;

/** One thing that went wrong on a workstation. What is not known is left out. */
export interface WatchtowerIncident {
  id: string;
  day: string;
  ts: string;
  source: string;
  error_code: string;
  machine_label: string;
  tarnel_version: string;
  task_id?: string;
  pms_id?: string;
  lane?: string;
  run_id?: string;
  bundle_id?: string;
  escalation_reason?: string;
  exception_class?: string;
  trace_frames?: string;
  step_timeline?: string;
  duration_ms?: number;
  cua_version?: string;
  engine?: string;
}

export interface BundleReadyPayload {
  commandId: string;
  runId: string;
  fileName: string;
  dataB64: string;
  chunkIndex?: number;
  chunkCount?: number;
}

/** Diagnostics that the web app carries to the maker. */
export const watchtowerChannels = {
  WATCHTOWER_COMMAND: request("tarnel:watchtower:command", webApp)
    .takes(watchtowerCommand)
    .gives<WatchtowerCommandResult>(),
  WATCHTOWER_MACHINE_LABEL: request("tarnel:watchtower:machineLabel", everyPageOfOurs).gives<string>(),
  EVENT_WATCHTOWER_INCIDENT: event<WatchtowerIncident>()("tarnel:event:watchtowerIncident"),
  EVENT_CUA_RUN_FAILED: event<RunFailedNotice>()("tarnel:event:cuaRunFailed"),
  WATCHTOWER_COMMAND_RESULT: event<WatchtowerCommandResult>()("tarnel:event:watchtowerCommandResult"),
  WATCHTOWER_BUNDLE_READY: event<BundleReadyPayload>()("tarnel:event:watchtowerBundleReady"),
};
