// What the decision tells its caller.
import type { RoomEvidence } from "../tracker/evidence.ts";
import type { Bar } from "./context.ts";

export type DecisionState = "idle" | "listening" | "candidate" | "prompting" | "answered" | "auto_start" | "cancelled";
export type Tier = "strict" | "loose";
export type Blocker = "recording_started" | "mic_busy" | "after_end" | "snoozed";

export type Happening =
  | { type: "prompt"; reason: "evidence_sustained" | "loose_evidence_sustained" }
  | { type: "auto_start"; reason: "timeout_evidence_holds" | "timeout_confirmed" }
  | { type: "cancel"; reason: Blocker | "loose_unconfirmed" | "broadcast" | "evidence_lost" };

export type RoomEvent = Happening & { tier: Tier; diagnostics: RoomDecisionDiagnostics };

/** What an event was decided on, for the log. */
export interface RoomDecisionDiagnostics extends Bar {
  state: DecisionState;
  evidence: RoomEvidence | null;
  looseScore: number;
  heldMs: number;
}

export type RoomAnswer = "start" | "not_a_visit" | "remind_later";

export interface RoomAnswerResult {
  state: DecisionState;
  snoozedUntilMs: number | null;
  dismissalsDelta: number;
  /** False when no prompt was open. */
  accepted: boolean;
}
