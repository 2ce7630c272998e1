import { z } from "zod";
import type { SKILL_PROVENANCES, SKILL_TRUST_LEVELS } from "../../runs/lane.ts";
import { id, request, upTo, webApp } from "../channel.ts";

/** One outcome, without anything that tells a person or a clinic. */
export interface FleetEvent {
  event_id: string;
  ts: string;
  source: "cua_task" | "advisor" | "doctor";
  kind: "task_outcome" | "ask_outcome" | "invariant" | "doctor_outcome";
  code: string;
  pms_id?: string;
  task_id?: string;
  ok?: boolean;
  partial?: boolean;
  duration_bucket?: "lt10s" | "b10_60s" | "b1_5m" | "gt5m";
  skill_trust?: (typeof SKILL_TRUST_LEVELS)[number];
  count?: number;
}

/** A proven skill that other clinics may have. */
export interface ShareableSkillMeta {
  taskSignature: string;
  pmsId: string;
  taskId: string;
  version: number;
  trust: "live-verified" | "trusted";
  riskClass: "read" | "low_risk_write";
  provenance: string;
  contentSha256: string;
}

export interface TaughtSkillMeta {
  pmsId: string;
  taskId: string;
  version: number;
  trust: string;
  riskClass: string;
  needsReverify: boolean;
  runs: number;
  cleanRuns: number;
  lastRunAtMs: number | null;
  signed: boolean;
  provenance: (typeof SKILL_PROVENANCES)[number] | "unknown";
  repairedSteps?: number[];
}

/** How far this workstation has come in giving and taking. */
export interface FleetSyncState {
  lastSkillPullAt: string | null;
  lastSkillPullWriteAt: string | null;
  catalogDrainedAt: string | null;
  pushedHashes: string[];
  lastRecipePullAt: string | null;
  pushedRecipeHashes: string[];
  pmsFamilies: string[];
  handledRecallKeys: string[];
  lastPrefPullAt: string | null;
  shareSkills: boolean;
}

/** A fix for one quirk of a practice software. */
export interface ShareableRecipeMeta {
  recipeId: string;
  pmsId: string;
  failureCode: string;
  quirkSignature: string;
  fixType: "env_tune" | "profile_override" | "skill_ref";
  contentSha256: string;
}

export interface ApplyRecipeResult {
  applied: boolean;
  verified: boolean;
  signature_matched: boolean;
  detail: string;
}

const hashes = z.array(id(128)).max(5000).optional();
const when = upTo(64).optional();

/** Skills and fixes that the clinics share. */
export const fleetChannels = {
  FLEET_PEEK_EVENTS: request("tarnel:fleet:peekEvents", webApp)
    .takes(z.object({ max: z.int().min(1).max(200).optional() }))
    .gives<{ events: FleetEvent[] }>(),
  FLEET_ACK_EVENTS: request("tarnel:fleet:ackEvents", webApp)
    .takes(z.object({ ids: z.array(id(128)).max(200) }))
    .gives<{ removed: number }>(),
  FLEET_LIST_SHAREABLE_SKILLS: request("tarnel:fleet:listShareableSkills", webApp).gives<{
    skills: ShareableSkillMeta[];
  }>(),
  FLEET_READ_SKILL: request("tarnel:fleet:readSkill", webApp)
    .takes(z.object({ taskSignature: id(160), version: z.int().min(1) }))
    .gives<{ skillJson: string } | { error: string }>(),
  FLEET_INSTALL_SKILL: request("tarnel:fleet:installSkill", webApp)
    .takes(z.object({ skillJson: id(262_144) }))
    .gives<{ installed: boolean; detail: string }>(),
  FLEET_REMOVE_SKILL: request("tarnel:fleet:removeSkill", webApp)
    .takes(z.object({ pmsId: id(64), taskId: id(64), expectedSha256: z.string().regex(/^[0-9a-f]{64}$/) }))
    .gives<{ removed: boolean; detail: string }>(),
  FLEET_SYNC_STATE: request("tarnel:fleet:syncState", webApp)
    .takes(
      z.object({
        patch: z
          .object({
            lastSkillPullAt: when,
            lastRecipePullAt: when,
            catalogDrainedAt: when,
            pullHeartbeatAt: when,
            lastPrefPullAt: when,
            pushedHashes: hashes,
            pushedRecipeHashes: hashes,
            pmsFamilies: z
              .array(z.string().regex(/^[a-z0-9_-]{1,64}$/))
              .max(20)
              .optional(),
          })
          .optional(),
      }),
    )
    .gives<FleetSyncState>(),
  FLEET_LIST_SHAREABLE_RECIPES: request("tarnel:fleet:listShareableRecipes", webApp).gives<{
    recipes: ShareableRecipeMeta[];
  }>(),
  FLEET_READ_RECIPE: request("tarnel:fleet:readRecipe", webApp)
    .takes(z.object({ recipeId: id(128) }))
    .gives<{ recipeJson: string } | { error: string }>(),
  FLEET_APPLY_RECIPE: request("tarnel:fleet:applyRecipe", webApp)
    .takes(z.object({ recipeJson: id(65_536) }))
    .gives<ApplyRecipeResult>(),
  LIST_TAUGHT_SKILLS: request("tarnel:skills:list", webApp)
    .takes(z.strictObject({ includeSeeds: z.boolean().optional() }).nullish())
    .gives<TaughtSkillMeta[]>(),
};
