import { z } from "zod";
import { isJsonObject } from "../json.ts";
import { capitalised } from "../text.ts";
import { toWholeNumber } from "./failure.ts";

/** How the engine works through a task: by a taught skill, or finding its own way. */
export const LANE_MODES = ["replay", "verify_replay", "explore_seeded", "explore"] as const;
export const SKILL_TRUST_LEVELS = ["doc-draft", "twin-verified", "live-verified", "trusted"] as const;
export const SKILL_PROVENANCES = ["demo", "doc-draft", "explored", "fleet"] as const;

/** How much harm a task can do. */
export const RISK_CLASSES = ["read", "low_risk_write", "high_risk_write"] as const;
export type RiskClass = (typeof RISK_CLASSES)[number];

const SKILL_TASK_ID = /^[a-z0-9_]{1,64}$/;
const taskId = z.string().regex(SKILL_TASK_ID);

export const cuaLaneSchema = z.object({
  mode: z.enum(LANE_MODES),
  task: taskId.nullable(),
  skill_task: taskId.nullable(),
  skill_trust: z.enum(SKILL_TRUST_LEVELS).nullable(),
  skill_version: z.int().min(0).nullable(),
  skill_provenance: z.enum(SKILL_PROVENANCES).nullable(),
  custom: z.boolean(),
});
export type CuaLane = z.infer<typeof cuaLaneSchema>;

/** The lane in whatever the engine or a stored file holds; null when its mode is not one of ours. */
export function coerceLane(given: unknown): CuaLane | null {
  if (!isJsonObject(given)) return null;
  const mode = oneOf(LANE_MODES, given.mode);
  if (!mode) return null;
  return {
    mode,
    task: isSkillTaskId(given.task) ? given.task : null,
    skill_task: isSkillTaskId(given.skill_task) ? given.skill_task : null,
    skill_trust: oneOf(SKILL_TRUST_LEVELS, given.skill_trust),
    skill_version: toWholeNumber(given.skill_version),
    skill_provenance: oneOf(SKILL_PROVENANCES, given.skill_provenance),
    custom: given.custom === true,
  };
}

export function isSkillTaskId(value: unknown): value is string {
  return typeof value === "string" && SKILL_TASK_ID.test(value);
}

/** What a person reads for a taught workflow that has no label of its own. */
export function humanizeSkillTaskId(id: string): string {
  const words = id
    .replace(/^custom_/, "")
    .split("_")
    .filter(Boolean);
  return words.map(capitalised).join(" ") || "Taught workflow";
}

const TRUST_STAGE_LABELS: Record<(typeof SKILL_TRUST_LEVELS)[number], string> = {
  "doc-draft": "Draft",
  "twin-verified": "Practiced",
  "live-verified": "Proven live",
  trusted: "Trusted",
};

export function trustStageLabel(trust: unknown): string | null {
  const level = oneOf(SKILL_TRUST_LEVELS, trust);
  return level && TRUST_STAGE_LABELS[level];
}

/** The lane as the overlay shows it during a run. */
export interface LaneChip {
  mode: CuaLane["mode"];
  skillTask: string | null;
  skillTrust: CuaLane["skill_trust"];
  skillVersion: number | null;
  skillProvenance: CuaLane["skill_provenance"];
  custom: boolean;
  label: string;
}

export function laneForOverlay(lane: CuaLane): LaneChip {
  return {
    mode: lane.mode,
    skillTask: lane.skill_task,
    skillTrust: lane.skill_trust,
    skillVersion: lane.skill_version,
    skillProvenance: lane.skill_provenance,
    custom: lane.custom,
    label: laneLabel(lane),
  };
}

function laneLabel(lane: CuaLane): string {
  if (lane.mode === "explore" || lane.mode === "explore_seeded") return "Working it out — this is how it learns";
  const taught = lane.skill_provenance === "demo" || lane.mode === "replay";
  const stage = trustStageLabel(lane.skill_trust);
  return `${taught ? "Following your taught steps" : "Using what it learned"}${stage ? ` · ${stage}` : ""}`;
}

function oneOf<T extends string>(allowed: readonly T[], value: unknown): T | null {
  return allowed.find((one) => one === value) ?? null;
}
