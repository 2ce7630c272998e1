import { type RiskClass, SKILL_TRUST_LEVELS, trustStageLabel } from "../../../shared/runs/lane.ts";
import type { RecordRunStats } from "./recordVerdict.ts";

/** What an approval has done for the skill, in one line for the person; null when there is nothing to say. */
export function ladderProgressCopy(
  stats: RecordRunStats | null,
  { trustBefore, riskClassHint }: { trustBefore?: string | null; riskClassHint?: RiskClass | null } = {},
): string | null {
  if (!stats) return null;
  const before = rankOf(trustBefore);
  if (before >= 0 && rankOf(stats.trust) > before) return `Moved up — now ${trustStageLabel(stats.trust)}`;
  const riskClass = stats.riskClass ?? riskClassHint;
  switch (stats.trust) {
    case "trusted":
      return "Trusted — thanks for checking";
    case "live-verified":
      return riskClass ? towardTrusted(stats, riskClass) : null;
    case "doc-draft":
    case "twin-verified":
      return riskClass && riskClass !== "read" ? "One confirmed clean run moves it up" : null;
    default:
      return null;
  }
}

/** A write counts only the runs that a person has confirmed. */
function towardTrusted({ n, cleanRuns, confirmedCleanRuns }: RecordRunStats, riskClass: RiskClass): string | null {
  if (riskClass === "high_risk_write") return "Always supervised — it still learns from every confirmed run";
  const counted = riskClass === "read" ? cleanRuns : confirmedCleanRuns;
  return n === null || counted === null ? null : `${Math.min(counted, n)} of ${n} toward Trusted`;
}

/** -1 for what is no level of trust. */
function rankOf(trust: unknown): number {
  return (SKILL_TRUST_LEVELS as readonly unknown[]).indexOf(trust);
}
