// Tells the web app of a run that went wrong, so that it can file a ticket and offer teaching.
import { cuaRunFailedPayloadSchema, type RunFailedNotice } from "../../../shared/channels/upkeep/watchtower.ts";
import { type AutoTicketReport, makeFailure } from "../../../shared/runs/failure.ts";
import { coerceLane } from "../../../shared/runs/lane.ts";
import { log, messageOf } from "../../base/log.ts";
import { normalizeRunId, normalizeWireSlug } from "../runIds.ts";
import {
  failureForNotice,
  isTeachableFailure,
  normalizeTicketErrorCode,
  type RunFailureInput,
} from "./failureClass.ts";
import { recentNotices } from "./noticeMemory.ts";
import { rememberReport, repeatedReport } from "./repeats.ts";
import { type NoticeServices, noticeServices } from "./services.ts";
import { NOTHING_SHIPPED, shipAutoBundle } from "./shipBundle.ts";

type NamedRun = Pick<RunFailureInput, "runId" | "taskId" | "pmsId" | "lane">;

/** Sends the run's bundle and then its notice, as far as the clinic allows. Never fails. */
export async function reportCuaRunFailure(
  input: RunFailureInput,
  overrides?: Partial<NoticeServices>,
): Promise<AutoTicketReport> {
  const services = { ...noticeServices, ...overrides };
  const teachable = isTeachableFailure(input);
  try {
    const now = services.nowMs();
    const earlier = repeatedReport(input, now);
    if (earlier) {
      recentNotices.touch(earlier.wireRunId, now);
      return { ...earlier.report, duplicate: true };
    }

    const wireRunId = normalizeRunId(input.runId, now);
    const mayTell = services.telemetryEnabled();
    const shipment = mayTell ? await shipAutoBundle({ input, wireRunId, now }, services) : NOTHING_SHIPPED;
    const notice = buildNotice({ ...input, runId: wireRunId }, services, {
      errorCode: normalizeTicketErrorCode(input),
      teachable,
      failure: failureForNotice(input),
      ...(shipment.bundleId && { bundleId: shipment.bundleId }),
    });
    recentNotices.store(wireRunId, notice, now);
    const report = { teachable, ...shipment, reported: mayTell && tell(notice, "run-failed", services) };
    // Else the same failure would never be told, once somebody can hear of it.
    if (report.reported) rememberReport(input, { wireRunId, report }, now);
    return report;
  } catch (error) {
    log("autoTicket", `reportCuaRunFailure failed: ${messageOf(error)}`);
    return { teachable, ...NOTHING_SHIPPED, reported: false };
  }
}

/** A person says that a run which looked right was not. That is never a repeat, and no bundle goes with it. */
export function noteUserReportedRun(
  run: NamedRun,
  overrides?: Partial<NoticeServices>,
): { runId: string; reported: boolean } {
  const services = { ...noticeServices, ...overrides };
  const now = services.nowMs();
  const runId = normalizeRunId(run.runId, now);
  try {
    const notice = buildNotice({ ...run, runId }, services, {
      errorCode: "escalation",
      teachable: true,
      userReported: true,
      failure: makeFailure("user_reported", null, ""),
    });
    recentNotices.store(runId, notice, now);
    return { runId, reported: services.telemetryEnabled() && tell(notice, "user_reported", services) };
  } catch (error) {
    log("autoTicket", `noteUserReportedRun failed: ${messageOf(error)}`);
    return { runId, reported: false };
  }
}

function buildNotice(
  run: NamedRun,
  services: NoticeServices,
  what: Omit<RunFailedNotice, keyof NamedRun | "machineLabel">,
): RunFailedNotice {
  const lane = coerceLane(run.lane);
  return cuaRunFailedPayloadSchema.parse({
    runId: run.runId,
    taskId: normalizeWireSlug(run.taskId, "unknown"),
    pmsId: normalizeWireSlug(run.pmsId, "unknown"),
    machineLabel: (services.machineLabel() || "unknown").slice(0, 64),
    ...what,
    ...(lane && { lane }),
  });
}

function tell(notice: RunFailedNotice, kind: "run-failed" | "user_reported", services: NoticeServices): boolean {
  try {
    return services.emitRunFailed(notice);
  } catch (error) {
    log("autoTicket", `${kind} broadcast failed: ${messageOf(error)}`);
    return false;
  }
}
