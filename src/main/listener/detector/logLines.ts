// What the detector found, as lines of the log: numbers only, never sound or words.
import type { DecisionState, RoomDecisionDiagnostics } from "./decision/events.ts";
import { emptyEvidence, namesOf, type RoomEvidence } from "./tracker/evidence.ts";

export function formatDiagnostics(diagnostics: RoomDecisionDiagnostics): string {
  const { state, threshold, looseScore, heldMs, requiredMs } = diagnostics;
  const evidence = diagnostics.evidence ?? { ...emptyEvidence(0), reasons: ["no_audio"] };
  const { speech, music, singing, conservative } = evidence.broadcast;
  return fields({
    st: state,
    sc: `${evidence.score.toFixed(2)}/${threshold.toFixed(2)}`,
    lsc: looseScore.toFixed(2),
    act: evidence.activityScore.toFixed(2),
    spk: evidence.speakers.score.toFixed(2),
    sr: evidence.speechRatio.toFixed(2),
    utt: evidence.utterances,
    gaps: evidence.dialogueGaps,
    alt: evidence.speakers.alternations,
    min: evidence.speakers.minorityShare.toFixed(2),
    sep: evidence.speakers.separation.toFixed(1),
    far: evidence.farUtterances,
    bc: namesOf({ speech, music, singing }).join("+") || "-",
    cons: Number(conservative),
    floor: Math.round(evidence.floorDb),
    held: `${Math.round(heldMs / 1000)}/${Math.round(requiredMs / 1000)}s`,
    why: evidence.reasons.join(","),
  });
}

export function evidenceLine(evidence: RoomEvidence, state: DecisionState): string {
  const { speech: broadcast, singing, music, conservative: cautious } = evidence.broadcast;
  return `evidence ${fields({
    state,
    score: evidence.score.toFixed(2),
    activity: evidence.activityScore.toFixed(2),
    speech: `${Math.round(evidence.speechRatio * 100)}%`,
    utt: evidence.utterances,
    gaps: evidence.dialogueGaps,
    far: evidence.farUtterances,
    voices: evidence.speakers.score.toFixed(2),
    flags: namesOf({ broadcast, singing, music, cautious }).join("+") || "none",
    heard: `${Math.round(evidence.observedMs / 1000)}s`,
    floor: `${Math.round(evidence.floorDb)}dB`,
    reasons: evidence.reasons.join(",") || "-",
  })}`;
}

/** "name=value", joined by blanks. */
export function fields(values: Record<string, string | number>): string {
  return Object.entries(values)
    .map(([name, value]) => `${name}=${value}`)
    .join(" ");
}
