/*
 * Declares requests and events for clinic rules, skills and recipes shared between clinics,
 * watching with consent, and demonstrations given by a person. Inputs are checked by the schemas
 * here, but nearly all answers are typed unknown, so a caller must narrow them before use. A
 * demonstration starts with demoStart, sends feed events while it runs and ends with demoStop and
 * a decision. The rule channels have the same names as those in clinic/preferences.ts, so a
 * changed name or limit has to be kept in step there.
 */
import { z } from "zod";
import { FAILURE_CODES } from "../failure.ts";
import { adapterIdSchema } from "../writes.ts";
import { event, request, webApp } from "./channel.ts";

/**
 * Requires at least one character and doesn't trim, so "" fails but " " passes. It also bounds
 * longer strings, such as rule text at 4,000 and skill JSON at 262,144 characters.
 */
const id = (max: number) => z.string().min(1).max(max);
/**
 * Unlike id, this lets the empty string through, so a field that is present may still be blank.
 */
const upTo = (max: number) => z.string().max(max);
/**
 * Lets a page send nothing or an object, whose unknown keys are stripped. Null is refused.
 */
const noFields = z.object({}).optional();

/** One rule as the web app keeps it. */
export const prefRemoteRowSchema = z.object({
  schema: upTo(64).optional(),
  pref_id: id(64),
  scope: z.object({ pms_id: id(64), task_id: id(64) }),
  text: upTo(1024),
  source: upTo(16).optional(),
  field_key: upTo(64).nullable().optional(),
  status: upTo(16).optional(),
  rev: z.int().min(0).max(1_000_000).optional(),
  created_at: upTo(64).optional(),
  updated_at: upTo(64).optional(),
  created_by: upTo(64).optional(),
  updated_by: upTo(64).optional(),
  origin_receipt_id: upTo(128).nullable().optional(),
});

/**
 * Spread into save, update and delete, which makes clinicId required and userId optional in each.
 * Save is a strict object and refuses unknown keys, while the other two drop them.
 */
const owner = { clinicId: id(64), userId: upTo(64).optional() };

/** How this clinic wants its jobs done, and the corrections on trial. */
export const preferenceChannels = {
  PREFS_LIST: request("tarnel:prefs:list", webApp).takes(noFields).gives<unknown>(),
  PREFS_SAVE: request("tarnel:prefs:save", webApp)
    .takes(
      z.strictObject({
        ...owner,
        pmsId: id(64),
        taskId: id(64),
        text: id(4000),
        source: z.enum(["pick", "typed"]),
        fieldKey: upTo(64).nullable().optional(),
        originReceiptId: upTo(128).nullable().optional(),
      }),
    )
    .gives<unknown>(),
  PREFS_UPDATE: request("tarnel:prefs:update", webApp)
    .takes(
      z.object({
        ...owner,
        prefId: id(64),
        text: id(4000).optional(),
        status: z.enum(["active", "disabled"]).optional(),
      }),
    )
    .gives<unknown>(),
  PREFS_DELETE: request("tarnel:prefs:delete", webApp)
    .takes(z.object({ ...owner, prefId: id(64) }))
    .gives<unknown>(),
  PREFS_MERGE: request("tarnel:prefs:merge", webApp)
    .takes(z.object({ rows: z.array(prefRemoteRowSchema).max(500) }))
    .gives<unknown>(),
  PREFS_MARK_SYNCED: request("tarnel:prefs:markSynced", webApp)
    .takes(z.object({ prefId: id(64), rev: z.int().min(0).max(1_000_000) }))
    .gives<unknown>(),
  PREFS_APPLIED: request("tarnel:prefs:applied", webApp).takes(noFields).gives<unknown>(),
  PREFS_ADOPT_CLINIC: request("tarnel:prefs:adoptClinic", webApp)
    .takes(z.object({ clinicId: id(64) }))
    .gives<unknown>(),
  ADJUSTMENTS_LIST: request("tarnel:adjustments:list", webApp).takes(noFields).gives<unknown>(),
  ADJUSTMENTS_SET_STATE: request("tarnel:adjustments:setState", webApp)
    .takes(z.object({ prefId: id(128), state: z.enum(["reinstate", "revert"]) }))
    .gives<unknown>(),
  ADJUSTMENTS_RUN_CHECK: request("tarnel:adjustments:runCheck", webApp)
    .takes(z.object({ prefId: id(128) }))
    .gives<unknown>(),
};

/**
 * One list may hold up to 5,000 entries of 1 to 128 characters. The sync patch uses it twice, and
 * leaving a list out is different from sending an empty one.
 */
const hashes = z.array(id(128)).max(5000).optional();
/**
 * Only the length is checked, so text that isn't a date passes too. Code that reads these times
 * must cope with a failed parse.
 */
const when = upTo(64).optional();

/** Skills and fixes that the clinics share. */
export const fleetChannels = {
  FLEET_PEEK_EVENTS: request("tarnel:fleet:peekEvents", webApp)
    .takes(z.object({ max: z.int().min(1).max(200).optional() }))
    .gives<unknown>(),
  FLEET_ACK_EVENTS: request("tarnel:fleet:ackEvents", webApp)
    .takes(z.object({ ids: z.array(id(128)).max(200) }))
    .gives<unknown>(),
  FLEET_LIST_SHAREABLE_SKILLS: request("tarnel:fleet:listShareableSkills", webApp).gives<unknown>(),
  FLEET_READ_SKILL: request("tarnel:fleet:readSkill", webApp)
    .takes(z.object({ taskSignature: id(160), version: z.int().min(1) }))
    .gives<unknown>(),
  FLEET_INSTALL_SKILL: request("tarnel:fleet:installSkill", webApp)
    .takes(z.object({ skillJson: id(262_144) }))
    .gives<unknown>(),
  FLEET_REMOVE_SKILL: request("tarnel:fleet:removeSkill", webApp)
    .takes(z.object({ pmsId: id(64), taskId: id(64), expectedSha256: z.string().regex(/^[0-9a-f]{64}$/) }))
    .gives<unknown>(),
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
    .gives<unknown>(),
  FLEET_LIST_SHAREABLE_RECIPES: request("tarnel:fleet:listShareableRecipes", webApp).gives<unknown>(),
  FLEET_READ_RECIPE: request("tarnel:fleet:readRecipe", webApp)
    .takes(z.object({ recipeId: id(128) }))
    .gives<unknown>(),
  FLEET_APPLY_RECIPE: request("tarnel:fleet:applyRecipe", webApp)
    .takes(z.object({ recipeJson: id(65_536) }))
    .gives<unknown>(),
  LIST_TAUGHT_SKILLS: request("tarnel:skills:list", webApp)
    .takes(z.strictObject({ includeSeeds: z.boolean().optional() }).nullish())
    .gives<unknown>(),
};

/**
 * The kind decides which fields apply. A catalog id must begin with a letter or digit, so
 * "recall.v2" passes and "../a" fails. A custom name may not begin with a hyphen, even after
 * spaces. The \s inside the lookahead matters: for "  -x" the pattern could otherwise step back to
 * one space, see another space next and accept the name.
 */
const demoTask = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("catalog"),
    taskId: id(120).regex(/^[a-z0-9][a-z0-9._-]*$/i),
    displayName: id(160),
  }),
  z.object({ kind: z.literal("custom"), displayName: id(160).regex(/^\s*(?!-|\s)/) }),
]);

/**
 * Without repair this asks for a plain demonstration. With it, a step from 1 to 999 is required,
 * while the failure code may be left out but must otherwise be one of FAILURE_CODES.
 */
export const demoStart = z.object({
  adapterId: adapterIdSchema,
  task: demoTask,
  repair: z.strictObject({ step: z.int().min(1).max(999), code: z.enum(FAILURE_CODES).optional() }).optional(),
});
/**
 * Taken from the schema, so a field added there appears here without a second edit.
 */
export type DemoStartRequest = z.infer<typeof demoStart>;

/**
 * The id must begin with a letter or digit and continue with letters, digits, dots, underscores or
 * hyphens, 80 characters at most. This is narrower than the feed's demoId, which allows 128
 * characters of any sort. A decision is required, so stopping can't leave open whether the work is
 * kept.
 */
export const demoStop = z.object({
  demoId: id(80).regex(/^[A-Za-z0-9][A-Za-z0-9._-]*$/, "demoId must be a slug"),
  decision: z.enum(["finish", "save", "discard"]),
});

/**
 * Whole milliseconds from zero up. A transcript's startMs doesn't use this and may have a
 * fraction.
 */
const clockMs = z.int().min(0);

/** One thing seen or heard while a person shows how a job is done. */
export const demoFeedEventSchema = z.strictObject({
  demoId: id(128),
  seq: z.int().min(0),
  atMs: clockMs,
  kind: z.enum(["input", "transcript"]),
  input: z
    .strictObject({
      kind: z.enum(["click", "double_click", "type_summary", "key", "window"]),
      appLabel: upTo(48).optional(),
      controlType: upTo(48).optional(),
      key: upTo(24).optional(),
      typeSummary: z.strictObject({ length: z.int().min(0), kind: upTo(24) }).optional(),
    })
    .optional(),
  transcript: z
    .strictObject({ text: upTo(400), isFinal: z.boolean(), startMs: z.number().min(0).optional() })
    .optional(),
});
/**
 * The kind doesn't narrow this type, because input and transcript are both optional: an event of
 * kind "input" with no input still parses. Check that the part is present before reading it. For
 * typing, typeSummary holds a length and a kind, and its strict object refuses any further key,
 * such as one for the typed text.
 */
export type DemoFeedEvent = z.infer<typeof demoFeedEventSchema>;

/** What the program learns by watching, and what a person teaches it. */
export const learningChannels = {
  SHADOW_STATUS: request("tarnel:shadow:status", webApp).gives<unknown>(),
  SHADOW_SET_CONSENT: request("tarnel:shadow:setConsent", webApp)
    .takes(
      z.object({
        accepted: z.boolean(),
        clinicId: upTo(120),
        grantedBy: upTo(120),
        retentionDays: z.int().min(1).max(365).optional(),
      }),
    )
    .gives<unknown>(),
  SHADOW_LIST_PROPOSALS: request("tarnel:shadow:proposals", webApp).gives<unknown>(),
  SHADOW_ACT_PROPOSAL: request("tarnel:shadow:actProposal", webApp)
    .takes(z.object({ proposalId: id(128), action: z.enum(["approve", "dismiss"]) }))
    .gives<unknown>(),
  SHADOW_MINE_NOW: request("tarnel:shadow:mineNow", webApp).gives<unknown>(),
  EVENT_SHADOW_PROPOSALS: event<unknown>()("tarnel:event:shadowProposals"),

  DEMO_START: request("tarnel:demo:start", webApp).takes(demoStart).gives<unknown>(),
  DEMO_STOP: request("tarnel:demo:stop", webApp).takes(demoStop).gives<unknown>(),
  DEMO_STATUS: request("tarnel:demo:status", webApp).gives<unknown>(),
  EVENT_DEMO_STATE: event<unknown>()("tarnel:event:demoState"),
  EVENT_DEMO_FEED: event<DemoFeedEvent>()("tarnel:event:demoFeed"),

  RECEIPTS_LIST: request("tarnel:agenda:receipts:list", webApp).gives<unknown[]>(),
  RECEIPTS_GET: request("tarnel:agenda:receipts:get", webApp)
    .takes(z.object({ id: id(128) }))
    .gives<unknown>(),
};
