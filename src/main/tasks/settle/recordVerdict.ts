// Tells the engine what a person made of a run, so that the skill behind it gains or loses trust.

import { parseJsonObject } from "../../../shared/json.ts";
import { toWholeNumber } from "../../../shared/runs/failure.ts";
import { RISK_CLASSES, type RiskClass } from "../../../shared/runs/lane.ts";
import { log, messageOf } from "../../base/log.ts";
import { resolveSkillLibraryRoot } from "../../engine/home/dataHome.ts";
import { runCUACommand } from "../../engine/run/command.ts";
import { flagWith } from "../../engine/run/flagWith.ts";

const VERDICT_RECORD_TIMEOUT_MS = 20_000;

interface RunVerdict {
  pmsId: string;
  plannerTaskId: string;
  /** The engine counts each id once. */
  runId: string;
  clean: boolean;
  humanConfirmed: boolean;
  skillLibraryRoot?: string;
}

/** How a skill stands after a verdict was counted. */
export interface RecordRunStats {
  trust: string;
  runs: number;
  cleanRuns: number;
  confirmedCleanRuns: number | null;
  riskClass: RiskClass | null;
  /** How many counted runs make a skill that is proven live a trusted one. */
  n: number | null;
  alreadyRecorded: boolean;
}

/** Never rejects: a verdict that could not be counted is logged, and not tried again. */
export async function recordRunVerdict(verdict: RunVerdict): Promise<RecordRunStats | null> {
  try {
    const { stdout } = await runCUACommand(recordRunCommand(verdict), {
      timeoutMs: VERDICT_RECORD_TIMEOUT_MS,
      suspendShadowCapture: false,
      watchtower: { task: "skills-record-run", pmsId: verdict.pmsId, lane: "settle_verdict" },
    });
    const reply = parseRecordRunOutput(stdout);
    const stats = coerceRecordRunStats(reply);
    const counted = `record-run: engine had already counted run ${verdict.runId}`;
    if (stats?.alreadyRecorded) log("prefs", `${counted} (position reported)`);
    if (stats) return stats;
    if (recordRunRefusalReason(reply) === "already_recorded") log("prefs", `${counted} (no second count)`);
    else log("prefs", `record-run verdict not recorded: ${stdout.trim().slice(0, 200)}`);
  } catch (error) {
    log("prefs", `record-run verdict failed: ${messageOf(error)}`);
  }
  return null;
}

/** The reply is the last line that begins an object. When that one is broken, no earlier one stands in for it. */
export function parseRecordRunOutput(stdout: string): Record<string, unknown> | null {
  const lines = stdout.split("\n").map((line) => line.trim());
  return parseJsonObject(lines.findLast((line) => line.startsWith("{")) ?? "");
}

export function coerceRecordRunStats(reply: Record<string, unknown> | null): RecordRunStats | null {
  if (reply?.recorded !== true || typeof reply.trust !== "string" || !reply.trust) return null;
  return {
    trust: reply.trust,
    runs: countIn(reply.runs) ?? 0,
    cleanRuns: countIn(reply.clean_runs) ?? 0,
    confirmedCleanRuns: countIn(reply.confirmed_clean_runs),
    riskClass: RISK_CLASSES.find((riskClass) => riskClass === reply.risk_class) ?? null,
    n: countIn(reply.n) || null,
    alreadyRecorded: reply.already_recorded === true,
  };
}

/** Why the engine didn't count a verdict, if it says so. */
export function recordRunRefusalReason(reply: Record<string, unknown> | null): string | null {
  return (reply?.recorded !== true && typeof reply?.reason === "string" && reply.reason.slice(0, 64)) || null;
}

function recordRunCommand(verdict: RunVerdict): string[] {
  const { pmsId, plannerTaskId, runId, clean, humanConfirmed, skillLibraryRoot = resolveSkillLibraryRoot() } = verdict;
  return [
    ...["skills", "record-run", "--pms", pmsId, "--task", plannerTaskId, ...flagWith("--run-id", runId)],
    ...["--outcome", clean ? "clean" : "dirty", "--root", skillLibraryRoot],
    ...(humanConfirmed ? ["--human-confirmed"] : []),
  ];
}

function countIn(value: unknown): number | null {
  return typeof value === "number" ? toWholeNumber(value) : null;
}
