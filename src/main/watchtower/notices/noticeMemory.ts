// The last notices, kept so that a person who chooses to teach or to correct is speaking of the right run.
import { IPC } from "../../../shared/channels/index.ts";
import type { RunFailedNotice } from "../../../shared/channels/upkeep/watchtower.ts";
import type { CorrectionContext } from "../../../shared/runs/failure.ts";
import { log, messageOf } from "../../base/log.ts";
import { broadcast } from "../../webApp/broadcast.ts";
import { hasWebRendererUploadTarget } from "../bundles/handOver.ts";
import { Recent } from "./Recent.ts";

const TEACH_CONTEXT_MAX = 8;
const TEACH_REBROADCAST_FRESH_MS = 15 * 60_000;

/** By the run id that the web app was told. */
export const recentNotices = new Recent<RunFailedNotice>(TEACH_CONTEXT_MAX, TEACH_REBROADCAST_FRESH_MS);

/** Whether a page of the web app was there to take it. */
export function broadcastRunFailed(notice: RunFailedNotice): boolean {
  broadcast(IPC.EVENT_CUA_RUN_FAILED, notice);
  return hasWebRendererUploadTarget();
}

/**
 * Tells the web app that a person wants to teach this run, or the one that failed last; whether it could.
 * The person asked for it, so the telemetry switch has no say.
 */
export function rebroadcastLastCuaRunFailureWithTeach({
  runId = "",
  nowMs = Date.now,
  emitRunFailed = broadcastRunFailed,
} = {}): boolean {
  try {
    const notice = runId ? recentNotices.get(runId, nowMs()) : recentNotices.newest(nowMs());
    return notice !== null && emitRunFailed({ ...notice, userRequestedTeach: true });
  } catch (error) {
    log("autoTicket", `teach re-broadcast failed: ${messageOf(error)}`);
    return false;
  }
}

/** The run that failed last, as a correction needs to know it. */
export function lastFailedJobContext(now = Date.now()): CorrectionContext | null {
  const notice = recentNotices.newest(now);
  if (!notice) return null;
  const { runId, taskId, pmsId, failure } = notice;
  return { runId, taskId, pmsId, step: failure?.step ?? null, code: failure?.code ?? null };
}
