import type { DemoStartRequest } from "../shared/channels/clinic/learning.ts";
import type { SentOn } from "../shared/channels/index.ts";
import { ask, hear } from "./wire.ts";

export const learning = {
  prefsList: () => ask("tarnel:prefs:list", {}),
  prefsSave: (rule: SentOn<"tarnel:prefs:save">) => ask("tarnel:prefs:save", rule),
  prefsUpdate: (change: SentOn<"tarnel:prefs:update">) => ask("tarnel:prefs:update", change),
  prefsDelete: (rule: SentOn<"tarnel:prefs:delete">) => ask("tarnel:prefs:delete", rule),
  prefsMerge: (rows: SentOn<"tarnel:prefs:merge">["rows"], clinicId?: string | null) =>
    ask("tarnel:prefs:merge", { clinicId, rows }),
  prefsMarkSynced: (prefId: string, rev: number) => ask("tarnel:prefs:markSynced", { prefId, rev }),
  prefsApplied: () => ask("tarnel:prefs:applied", {}),
  prefsAdoptClinic: (clinicId: string) => ask("tarnel:prefs:adoptClinic", { clinicId }),
  adjustmentsList: () => ask("tarnel:adjustments:list", {}),
  adjustmentsSetState: (change: SentOn<"tarnel:adjustments:setState">) => ask("tarnel:adjustments:setState", change),
  adjustmentsRunCheck: (prefId: string) => ask("tarnel:adjustments:runCheck", { prefId }),

  fleetPeekEvents: (max?: number) => ask("tarnel:fleet:peekEvents", { max }),
  fleetAckEvents: (ids: string[]) => ask("tarnel:fleet:ackEvents", { ids }),
  fleetListShareableSkills: () => ask("tarnel:fleet:listShareableSkills"),
  fleetReadSkill: (taskSignature: string, version: number) => ask("tarnel:fleet:readSkill", { taskSignature, version }),
  fleetInstallSkill: (skillJson: string) => ask("tarnel:fleet:installSkill", { skillJson }),
  fleetRemoveSkill: (pmsId: string, taskId: string, expectedSha256: string) =>
    ask("tarnel:fleet:removeSkill", { pmsId, taskId, expectedSha256 }),
  fleetSyncState: (patch?: SentOn<"tarnel:fleet:syncState">["patch"]) => ask("tarnel:fleet:syncState", { patch }),
  fleetListShareableRecipes: () => ask("tarnel:fleet:listShareableRecipes"),
  fleetReadRecipe: (recipeId: string) => ask("tarnel:fleet:readRecipe", { recipeId }),
  fleetApplyRecipe: (recipeJson: string) => ask("tarnel:fleet:applyRecipe", { recipeJson }),
  listTaughtSkills: (options?: { includeSeeds?: boolean }) =>
    ask("tarnel:skills:list", options && { includeSeeds: options.includeSeeds }),

  shadowStatus: () => ask("tarnel:shadow:status"),
  shadowSetConsent: (consent: SentOn<"tarnel:shadow:setConsent">) => ask("tarnel:shadow:setConsent", consent),
  shadowListProposals: () => ask("tarnel:shadow:proposals"),
  shadowActProposal: (act: SentOn<"tarnel:shadow:actProposal">) => ask("tarnel:shadow:actProposal", act),
  shadowMineNow: () => ask("tarnel:shadow:mineNow"),
  onShadowProposals: hear("tarnel:event:shadowProposals"),

  demoStart: (demo: DemoStartRequest) => ask("tarnel:demo:start", demo),
  demoStop: (stop: SentOn<"tarnel:demo:stop">) => ask("tarnel:demo:stop", stop),
  demoStatus: () => ask("tarnel:demo:status"),
  onDemoState: hear("tarnel:event:demoState"),
  onDemoFeed: hear("tarnel:event:demoFeed"),
};
