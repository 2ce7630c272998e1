import { z } from "zod";

/**
 * One block of the settings file. A block that does not hold what it should counts as absent and leaves the others
 * alone; keys it does not list are kept.
 */
const block = <S extends z.ZodRawShape>(shape: S) => z.looseObject(shape).partial().optional().catch(undefined);
/** For the fields of a block that holds a clinic's no, which a neighbour of the wrong shape must not undo. */
const orAbsent = <S extends z.ZodType>(schema: S) => schema.optional().catch(undefined);

export const SettingsSchema = z.looseObject({
  appTarget: z.enum(["prod", "staging"]).optional().catch(undefined),
  preferredAdapter: z.string().optional().catch(undefined),
  launchAtLogin: z.boolean().optional().catch(undefined),
  dailySyncNudgedOn: z.string().optional().catch(undefined),
  agentPointerRestore: z.boolean().optional().catch(undefined),
  appearance: block({
    agentOverlay: z.string(),
    cursorRing: z.boolean(),
    remoteSupportShowsAgentCard: z.boolean(),
  }),
  directDb: block({
    writesAllowed: orAbsent(z.boolean()),
    lastTestAt: orAbsent(z.string()),
    patientCount: orAbsent(z.number()),
  }),
  approvals: block({ kinds: z.record(z.string(), z.unknown()) }),
  watchtower: block({ telemetry: orAbsent(z.boolean()), diagnosticRecordings: orAbsent(z.boolean()) }),
  shadowLearning: block({
    enabled: z.boolean(),
    clinicId: z.string(),
    grantedBy: z.string(),
    grantedAt: z.string(),
    retentionDays: z.int().min(1).max(365),
    docVersion: z.string(),
    lastMineAt: z.string(),
    notifiedProposalIds: z.array(z.string()),
  }),
  /** The consent above was revoked, and its recordings are still to be deleted. No page that saves the block undoes it. */
  shadowPurgeOwed: z.boolean().optional().catch(undefined),
  fleetSync: block({
    lastSkillPullAt: orAbsent(z.string()),
    lastSkillPullWriteAt: orAbsent(z.string()),
    catalogDrainedAt: orAbsent(z.string()),
    pushedHashes: orAbsent(z.array(z.string())),
    lastRecipePullAt: orAbsent(z.string()),
    pushedRecipeHashes: orAbsent(z.array(z.string())),
    pmsFamilies: orAbsent(z.array(z.string())),
    handledRecallKeys: orAbsent(z.array(z.string())),
    lastPrefPullAt: orAbsent(z.string()),
    shareSkills: orAbsent(z.boolean()),
  }),
  teach: block({ enabled: z.boolean() }),
  engineWarmup: block({ enabled: z.boolean() }),
  roomListener: block({ enabled: z.boolean() }),
  micGuard: block({ enabled: z.boolean() }),
  /** It has this workstation now, while the rules of the one before it are still to be removed. */
  awaitedClinic: z.string().optional().catch(undefined),
  taskScopes: z.record(z.string(), z.string()).optional().catch(undefined),
});

export type Settings = z.infer<typeof SettingsSchema>;
