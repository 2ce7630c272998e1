// Whether a reload may happen now, and what it waits for when not.
import { type PageAnswer, type ReloadPageState, reloadPageState } from "./pageAnswer.ts";

export const ENGINE_IDLE_FLOOR_S = 120;
export const WEB_IDLE_FLOOR_S = 900;
/** A reload that has waited this long is reported, and waits for the engine no more. */
export const STUCK_GATE_ESCAPE_MS = 4 * 60 * 60_000;
const ESCAPE_IDLE_FLOOR_S = ENGINE_IDLE_FLOOR_S;
const RESUME_SETTLE_MS = 5 * 60_000;
/** A page that says nothing may still hold a recording that it has not sent. */
const MIC_RELEASE_GRACE_MS = 25 * 60_000;

/** Only these of a page's words go into an incident. */
const STUCK_PAGE_REASONS = [
  "transcribing",
  "ending",
  "audio-kept",
  "unsaved",
  "pushing",
  "dialog",
  "busy",
  "unreadable",
  "page-silent",
];

export interface ReloadSignals {
  inflightChildren: number;
  liveCallOverlayActive: boolean;
  automationOverlayActive: boolean;
  rendererRecording: boolean;
  pageBusyClaim: boolean;
  roomStartInFlight: boolean;
  roomCheckInFlight: boolean;
  /** Null when no page has held the microphone. */
  micReleasedAgoMs: number | null;
  systemIdleSeconds: number;
  resumedAgoMs?: number;
}

export interface ReloadDecision {
  reload: boolean;
  /** It passed only because it has waited so long. */
  escaped: boolean;
}

export interface ReloadWaitDetail {
  wait: string;
  page: ReloadPageState;
  reasons: string[];
}

const HOLD = { reload: false, escaped: false };

export function evaluateReloadGate(
  signals: ReloadSignals,
  idleFloorS: number,
  pendingAgeMs: number,
  answer: PageAnswer,
): ReloadDecision {
  if (workAtRisk(signals, answer)) return HOLD;
  const awakeS = Math.max(0, Math.floor((signals.resumedAgoMs ?? Infinity) / 1000));
  const idleS = Math.min(signals.systemIdleSeconds, awakeS);
  if (signals.inflightChildren === 0 && idleS >= idleFloorS) return { reload: true, escaped: false };
  if (pendingAgeMs < STUCK_GATE_ESCAPE_MS) return HOLD;
  const escapeFloorS =
    answer.answered || answer.answeredBefore ? idleFloorS : Math.min(idleFloorS, ESCAPE_IDLE_FLOOR_S);
  return idleS >= escapeFloorS ? { reload: true, escaped: true } : HOLD;
}

export function reloadWaitReason(signals: ReloadSignals | null, answer: PageAnswer): string {
  if (!signals) return "no-signals";
  return workAtRisk(signals, answer) ?? (signals.inflightChildren > 0 ? "cua-run" : "input-idle");
}

export function reloadStuckDetail(wait: string, answer: PageAnswer): ReloadWaitDetail {
  const page = reloadPageState(answer);
  const known = answer.reasons.map((reason) => (STUCK_PAGE_REASONS.includes(reason) ? reason : "other"));
  return { wait, page, reasons: page === "busy" ? [...new Set(known)] : [] };
}

export function stuckIncidentReason({ wait, page, reasons }: ReloadWaitDetail): string {
  return `reload_wait=${wait};page=${page}${reasons.length > 0 ? `;reasons=${reasons.join(",")}` : ""}`;
}

/** What no reload passes, however long it has waited. */
function workAtRisk(signals: ReloadSignals, answer: PageAnswer): string | null {
  if (signals.rendererRecording) return "mic-claim";
  if (signals.pageBusyClaim) return "page-claim";
  if (signals.roomStartInFlight) return "room-start";
  if (signals.roomCheckInFlight) return "room-check";
  if (signals.liveCallOverlayActive) return "live-call";
  if (signals.automationOverlayActive) return "automation";
  if (answer.silentAfterAnswer) return "page-silent";
  if (answer.answered) return answer.ok ? null : "page-busy";
  if ((signals.resumedAgoMs ?? Infinity) < RESUME_SETTLE_MS) return "resume-settle";
  return (signals.micReleasedAgoMs ?? Infinity) < MIC_RELEASE_GRACE_MS ? "mic-grace" : null;
}
