import { getDemoStatus, stopDemo } from "../../learning/demo/demoManager.ts";
import { startDemo } from "../../learning/demo/start.ts";
import { setShadowConsent } from "../../learning/shadow/consent.ts";
import { shadowMineNow } from "../../learning/shadow/mining.ts";
import { actShadowProposal, listShadowProposals } from "../../learning/shadow/proposals.ts";
import { getShadowStatus } from "../../learning/shadow/shadowLearning.ts";
import { handle } from "../handle.ts";

export function handleLearningRequests(): void {
  handle({
    SHADOW_STATUS: getShadowStatus,
    SHADOW_SET_CONSENT: setShadowConsent,
    SHADOW_LIST_PROPOSALS: listShadowProposals,
    SHADOW_ACT_PROPOSAL: ({ proposalId, action }) => actShadowProposal(proposalId, action),
    SHADOW_MINE_NOW: shadowMineNow,

    DEMO_START: startDemo,
    DEMO_STOP: stopDemo,
    DEMO_STATUS: getDemoStatus,
  });
}
