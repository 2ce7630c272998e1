// Keeps our windows out of the engine's screenshots: it would read them, and click them. The engine announces each
// screenshot on its standard error and waits for our acknowledgement in a file.
import type { BrowserWindow } from "electron";
import { liveOverlayWindow, overlayIsAgentChrome } from "../current.ts";
import { setAgentPointerCaptureProtection } from "../pointer/agentPointer.ts";
import { setLiveCallCaptureShield } from "../side/liveCall.ts";
import { setSnippetCaptureShield } from "../side/snippet.ts";
import { keepOutOfCaptures } from "../window/captures.ts";
import { showOverlayWindow } from "../window/show.ts";
import { writeAcknowledgement } from "./acknowledgement.ts";
import {
  CAPTURE_SHIELD_RELEASE_MARKER,
  CAPTURE_SHIELD_REQUEST_MARKER,
  resolveCaptureShieldRelease,
  resolveCaptureShieldRequest,
  SHIELD_RELEASE_DECAY_MS,
} from "./holdRules.ts";
import {
  agentCaptureModeNow,
  isCaptureShieldHeld,
  overlayWantsProtection,
  type ShieldSession,
  shield,
} from "./shieldState.ts";

/** Windows needs this long to compose the screen without our windows. */
export const SHIELD_COMPOSE_SETTLE_MS = 40;

let holdTimer: NodeJS.Timeout | undefined;
let confirmTimer: NodeJS.Timeout | undefined;

export function beginCaptureShieldSession(ackPath: string, options: { engineHandshakes: boolean }): ShieldSession {
  const session = { ackPath, spoke: options.engineHandshakes };
  startOver(session);
  return session;
}

/** A run that ends late leaves the next run's shield alone. */
export function endCaptureShieldSession(session: ShieldSession): void {
  if (shield.session === session) startOver(null);
}

/** Whether the line was meant for the shield. */
export function handleCaptureShieldStderrLine(line: string): boolean {
  const request = textAfter(CAPTURE_SHIELD_REQUEST_MARKER, line);
  const release = textAfter(CAPTURE_SHIELD_RELEASE_MARKER, line);
  if (request !== null) takeRequest(request);
  else if (release !== null) takeRelease(release);
  return request !== null || release !== null;
}

/** Brings every shielded window in line with how the shield stands. */
export function applyCaptureShield(): void {
  const held = isCaptureShieldHeld();
  setLiveCallCaptureShield(held);
  setSnippetCaptureShield(held);
  const overlay = liveOverlayWindow();
  if (overlay) shieldOverlay(overlay, held);
  else shield.overlayHiddenByShield = false;
  setAgentPointerCaptureProtection(held || agentCaptureModeNow() !== "exclude");
}

function shieldOverlay(window: BrowserWindow, held: boolean): void {
  const hide = held && (!overlayIsAgentChrome() || shield.overlayHiddenByShield);
  if (hide && window.isVisible()) {
    shield.overlayHiddenByShield = true;
    window.hide();
  } else if (!hide && shield.overlayHiddenByShield) {
    shield.overlayHiddenByShield = false;
    showOverlayWindow(window, "inactive");
  }
  window.setContentProtection(overlayWantsProtection());
  if (held && overlayIsAgentChrome()) keepOutOfCaptures(window);
}

function takeRequest(text: string): void {
  const request = resolveCaptureShieldRequest(text, Date.now(), shield.holdUntilMs);
  if (!request) return;
  if (shield.session) shield.session.spoke = true;
  shield.nonce = request.nonce;
  holdUntil(request.holdUntilMs);
  applyCaptureShield();
  clearTimeout(confirmTimer);
  confirmTimer = setTimeout(() => {
    if (shield.session) writeAcknowledgement(shield.session.ackPath, request.nonce);
  }, SHIELD_COMPOSE_SETTLE_MS).unref();
}

function takeRelease(text: string): void {
  const atOnce = overlayIsAgentChrome() && shield.lane !== null && agentCaptureModeNow() !== "shield";
  const decayMs = atOnce ? 0 : SHIELD_RELEASE_DECAY_MS;
  const until = resolveCaptureShieldRelease(text, shield.nonce, Date.now(), shield.holdUntilMs, decayMs);
  if (until !== null) holdUntil(until);
}

function startOver(session: ShieldSession | null): void {
  shield.session = session;
  shield.nonce = null;
  clearTimeout(confirmTimer);
  holdUntil(0);
}

/** The timer ends the hold itself: it may fire a moment before the clock is there, or after the clock was set back. */
function holdUntil(endMs: number): void {
  clearTimeout(holdTimer);
  shield.holdUntilMs = endMs;
  if (isCaptureShieldHeld()) holdTimer = setTimeout(holdUntil, endMs - Date.now(), 0).unref();
  else applyCaptureShield();
}

function textAfter(marker: string, line: string): string | null {
  const at = line.indexOf(marker);
  return at === -1 ? null : line.slice(at + marker.length);
}
