import { z } from "zod";

/** How the engine works through a task: by a taught skill, or finding its own way. */
export const LANE_MODES = ["replay", "verify_replay", "explore_seeded", "explore"] as const;
export const SKILL_TRUST_LEVELS = ["doc-draft", "twin-verified", "live-verified", "trusted"] as const;
export const SKILL_PROVENANCES = ["demo", "doc-draft", "explored", "fleet"] as const;

const taskId = z.string().regex(/^[a-z0-9_]{1,64}$/);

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
