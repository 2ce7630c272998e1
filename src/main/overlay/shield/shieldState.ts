// How the capture shield stands, for every window that must obey it.
import { remoteSupportShowsAgentCard } from "../../base/settings.ts";
import type { CaptureMode } from "../../engine/output/watchLines.ts";
import { overlayIsAgentChrome } from "../current.ts";

/** The shield of one engine run. */
export interface ShieldSession {
  ackPath: string;
  /** The engine is known to announce its screenshots, or to leave our windows out by itself. */
  spoke: boolean;
}

interface Shield {
  session: ShieldSession | null;
  /** 0 without a hold. */
  holdUntilMs: number;
  /** Of the last request. */
  nonce: string | null;
  /** The lane of the run that drives the screen, with what its engine has said of its screenshots. */
  lane: { captureMode: CaptureMode["mode"] | null } | null;
  /** The overlay is off the screen for a hold, and comes back with its end. */
  overlayHiddenByShield: boolean;
}

export const shield: Shield = { session: null, holdUntilMs: 0, nonce: null, lane: null, overlayHiddenByShield: false };

/** Whether the engine is taking a screenshot just now. */
export function isCaptureShieldHeld(): boolean {
  return Date.now() < shield.holdUntilMs;
}

/** How the engine at work keeps our windows out of its screenshots; null until it has said so. */
export function agentCaptureModeNow(): CaptureMode["mode"] | null {
  return shield.lane?.captureMode ?? null;
}

/** An engine that doesn't announce its screenshots may take one at any moment. */
function isProtectionProvisional(): boolean {
  return shield.session !== null && !shield.session.spoke;
}

/** Whether our cards stay out of screen captures also while no screenshot is announced. */
export function protectedBetweenHolds(): boolean {
  return isProtectionProvisional() || !remoteSupportShowsAgentCard();
}

/** The card steps off the screen for a hold. The frame around the display would flicker, so it stays and is protected. */
export function overlayWantsProtection(): boolean {
  return (isCaptureShieldHeld() && overlayIsAgentChrome()) || protectedBetweenHolds();
}
