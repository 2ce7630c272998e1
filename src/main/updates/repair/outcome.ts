// What is asked of a repair, what it answers, and what the maker hears of it.
import { log } from "../../base/log.ts";
import type { WatchtowerIncidentInput } from "../../watchtower/incidents/incident.ts";

export interface RepairRequest {
  trigger: "self_check" | "import_error" | "remote";
  /** Remote only: whatever the latch says. */
  force?: boolean;
  commandId?: string;
}

/** Given as soon as it is known which way the repair goes. */
export interface RepairStartResult {
  state: "declined" | "in_flight" | "update" | "reinstalling";
  reason?: DeclineReason;
  runningVersion: string;
  feedVersion?: string;
  summary: string;
  completion: Promise<RepairOutcome>;
}

export interface RepairOutcome {
  outcome: "declined" | "update_handed_off" | "installer_spawned";
  reason?: DeclineReason;
  feedVersion?: string;
}

/** Those that the maker must know of. The others are the rules at work. */
const INCIDENT_DECLINES = [
  "latch_unwritable",
  "latch_corrupt",
  "feed_unconfigured",
  "feed_unreachable",
  "feed_invalid",
  "update_failed",
  "feed_older",
  "feed_version_mismatch",
  "download_failed",
  "hash_mismatch",
  "signature_invalid",
  "publisher_mismatch",
  "version_mismatch",
  "busy_deferrals",
  "runtime_locked",
  "spawn_failed",
] as const;

export type DeclineReason =
  | (typeof INCIDENT_DECLINES)[number]
  | "command_replayed"
  | "not_damaged"
  | "not_packaged"
  | "cua_home_override"
  | "already_evaluated"
  | "latch_gave_up"
  | "latch_awaiting_verdict"
  | "latch_already_attempted"
  | "latch_success_cap"
  | "latch_within_24h"
  | "superseded_by_remote";

type RepairIncidentCode = `runtime_repair_${"started" | "declined" | "succeeded" | "failed"}`;
export type Report = (incident: WatchtowerIncidentInput) => void;

/** Ends a repair from any of its steps. */
export class Decline extends Error {
  readonly reason: DeclineReason;

  constructor(reason: DeclineReason, detail = "") {
    super(detail ? `${reason} — ${detail}` : reason);
    this.reason = reason;
  }

  tell(report: Report): void {
    logRepair(`declined: ${this.message}`);
    const isIncident = INCIDENT_DECLINES.some((reason) => reason === this.reason);
    if (isIncident) report(repairIncident("runtime_repair_declined", this.reason));
  }
}

/** Without a reason, something unforeseen went wrong. */
export function declinedAtOnce(runningVersion: string, reason?: DeclineReason): RepairStartResult {
  const completion = Promise.resolve<RepairOutcome>({ outcome: "declined", reason });
  return { state: "declined", reason, runningVersion, summary: `declined: ${reason ?? "internal"}`, completion };
}

export function repairIncident(errorCode: RepairIncidentCode, escalationReason?: string): WatchtowerIncidentInput {
  return { source: "tarnel", errorCode, taskId: "runtime_repair", lane: "runtime", escalationReason };
}

export function logRepair(line: string): void {
  log("runtime-repair", line);
}
