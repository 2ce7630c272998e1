// How long our windows stay out of the engine's pictures, by what it asks for.
import { parseJsonObject } from "../../../shared/json.ts";

export const CAPTURE_SHIELD_REQUEST_MARKER = "[protect-request] ";
export const CAPTURE_SHIELD_RELEASE_MARKER = "[protect-release] ";
export const SHIELD_RELEASE_DECAY_MS = 150;

const SHIELD_DEFAULT_HOLD_MS = 900;
const SHIELD_MIN_HOLD_MS = 100;
const SHIELD_MAX_HOLD_MS = 5000;
const SHIELD_NONCE_MAX = 64;

/** A request never shortens a running hold. Null for one that can't be answered. */
export function resolveCaptureShieldRequest(
  text: string,
  nowMs: number,
  currentHoldUntilMs: number,
): { nonce: string; holdUntilMs: number } | null {
  const fields = parseJsonObject(text) ?? {};
  const nonce = nonceOf(fields);
  if (nonce.length > SHIELD_NONCE_MAX || !/^[\w.-]+$/.test(nonce)) return null;
  const hold = firstNumber(fields.holdMs, fields.hold_ms);
  const deadline = firstNumber(fields.deadline_ms, fields.deadlineMs);
  const asked =
    deadline === undefined ? (hold ?? SHIELD_DEFAULT_HOLD_MS) : Math.max(hold ?? 0, deadline, SHIELD_DEFAULT_HOLD_MS);
  const until = Math.max(currentHoldUntilMs, nowMs + Math.max(SHIELD_MIN_HOLD_MS, asked));
  return { nonce, holdUntilMs: Math.min(until, nowMs + SHIELD_MAX_HOLD_MS) };
}

/** The hold's new end: a release only shortens. Null for the release of an earlier request. */
export function resolveCaptureShieldRelease(
  text: string,
  currentNonce: string | null,
  nowMs: number,
  currentHoldUntilMs: number,
  decayMs = SHIELD_RELEASE_DECAY_MS,
): number | null {
  const nonce = nonceOf(parseJsonObject(text) ?? {});
  if (nonce && currentNonce && nonce !== currentNonce) return null;
  return Math.min(currentHoldUntilMs, nowMs + Math.max(0, decayMs));
}

function nonceOf({ nonce }: Record<string, unknown>): string {
  return typeof nonce === "string" ? nonce.trim() : "";
}

function firstNumber(...values: unknown[]): number | undefined {
  return values.find((value): value is number => Number.isFinite(value));
}
