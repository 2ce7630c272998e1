/** How far this workstation has come in giving to the fleet and taking from it. Kept in the settings. */

import type { FleetSyncState } from "../../shared/channels/upkeep/fleet.ts";
import type { Settings } from "../../shared/settings.ts";
import { getSettings, saveSettings } from "../base/settings.ts";
import { isSegment } from "./forms.ts";

/** Where a pull begins that has no cursor. */
export const EPOCH_ISO = "1970-01-01T00:00:00.000Z";

const MAX_HASHES = 5000;
const MAX_RECALL_KEYS = 500;
const MAX_FAMILIES = 20;

type Block = NonNullable<Settings["fleetSync"]>;

interface Patch {
  lastSkillPullAt?: string;
  /** The page says that it pulls skills itself. */
  pullHeartbeatAt?: string;
  catalogDrainedAt?: string;
  pushedHashes?: string[];
  lastRecipePullAt?: string;
  resetPrefCursor?: boolean;
  lastPrefPullAt?: string;
  pushedRecipeHashes?: string[];
  pmsFamilies?: string[];
  handledRecallKeys?: string[];
}

/** Reads, changes and saves in one turn, so that no caller loses another's change. */
export function syncFleetState(patch?: Patch): FleetSyncState {
  if (patch) saveSettings({ fleetSync: patched(getSettings().fleetSync ?? {}, patch) });
  const stored = getSettings().fleetSync ?? {};
  return {
    lastSkillPullAt: stored.lastSkillPullAt ?? null,
    lastSkillPullWriteAt: stored.lastSkillPullWriteAt ?? null,
    catalogDrainedAt: stored.catalogDrainedAt ?? null,
    pushedHashes: stored.pushedHashes ?? [],
    lastRecipePullAt: stored.lastRecipePullAt ?? null,
    pushedRecipeHashes: stored.pushedRecipeHashes ?? [],
    pmsFamilies: stored.pmsFamilies ?? [],
    handledRecallKeys: stored.handledRecallKeys ?? [],
    lastPrefPullAt: stored.lastPrefPullAt ?? null,
    shareSkills: stored.shareSkills ?? true,
  };
}

function patched(stored: Block, patch: Patch): Block {
  const skillsAdvance = isLater(patch.lastSkillPullAt, stored.lastSkillPullAt);
  const prefCursor = isLater(patch.lastPrefPullAt, stored.lastPrefPullAt) ? patch : stored;
  return {
    ...stored,
    lastSkillPullAt: skillsAdvance ? patch.lastSkillPullAt : stored.lastSkillPullAt,
    lastSkillPullWriteAt:
      patch.pullHeartbeatAt ?? (skillsAdvance ? new Date().toISOString() : stored.lastSkillPullWriteAt),
    catalogDrainedAt: patch.catalogDrainedAt ?? stored.catalogDrainedAt,
    pushedHashes: joined(stored.pushedHashes, patch.pushedHashes, MAX_HASHES),
    lastRecipePullAt: patch.lastRecipePullAt ?? stored.lastRecipePullAt,
    lastPrefPullAt: patch.resetPrefCursor ? EPOCH_ISO : prefCursor.lastPrefPullAt,
    pushedRecipeHashes: joined(stored.pushedRecipeHashes, patch.pushedRecipeHashes, MAX_HASHES),
    pmsFamilies: patch.pmsFamilies?.filter(isSegment).slice(0, MAX_FAMILIES) ?? stored.pmsFamilies,
    handledRecallKeys: joined(stored.handledRecallKeys, patch.handledRecallKeys, MAX_RECALL_KEYS),
  };
}

/** Cursors are the server's, and are compared as texts. */
function isLater(cursor: string | undefined, stored = ""): boolean {
  return cursor !== undefined && cursor > stored;
}

function joined(stored: string[] | undefined, added: string[] | undefined, max: number): string[] | undefined {
  return added ? [...new Set([...(stored ?? []), ...added])].slice(-max) : stored;
}
