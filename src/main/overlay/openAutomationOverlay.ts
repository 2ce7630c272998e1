import type { OverlayChrome, OverlayStep } from "../../shared/chrome/overlayState.ts";
import { getSettings } from "../base/settings.ts";
import { msSince } from "../base/time/msSince.ts";
import { nextOverlayGeneration, overlay, overlayOwnerKind, overlaySettleCardNow } from "./current.ts";
import { resetBackdrops } from "./glass/backdrops.ts";
import { refreshOverlayGlass } from "./glass/glassMode.ts";
import { takeOverlayWindow } from "./overlayWindow.ts";
import { createOwnerHandle, type OverlayHandle } from "./ownerHandle.ts";
import { isLiveCallOverlayActive, showOnStrip, stripOwnerNow } from "./side/liveCall.ts";
import { liveCallProxyHandle } from "./side/liveCallProxy.ts";
import { SETTLE_DWELL_MS } from "./waits/settle.ts";

export interface OverlayOpenOptions {
  /** False for whoever shows no run at work: the overlay is then a card, without a progress line or pointer. */
  cursorRing?: boolean;
  /** False for stills behind a decision, in place of the capture helper's live frames. */
  liveBackdrop?: boolean;
  /** The frame around the display all the same, unless the settings ask for the card. */
  agentChrome?: boolean;
  /** The frame around the display whatever the settings ask for. */
  forceAgentChrome?: boolean;
}

/**
 * Opens the overlay, or takes it over from whoever has it: the waits of the earlier owner end, and what it paints counts
 * no more. During a phone call the overlay stays as it is, and the handle paints on the call's card. What is still on the
 * card of a call that is over gives way like an earlier owner.
 */
export function openAutomationOverlay(firstStep?: OverlayStep, options: OverlayOpenOptions = {}): OverlayHandle {
  const { cursorRing = true, liveBackdrop = true } = options;
  refreshOverlayGlass();
  const proxy = isLiveCallOverlayActive() ? liveCallProxyHandle(firstStep, cursorRing) : null;
  if (proxy) return proxy;
  nextOverlayGeneration();
  showOnStrip(null);
  resetBackdrops({ liveBackdrop });
  overlay.chrome = chooseChrome(cursorRing, options);
  const handle = createOwnerHandle(takeOverlayWindow(cursorRing), { cursorRing });
  handle.setState({ kind: "running", steps: firstStep ? [firstStep] : [] });
  return handle;
}

/**
 * For whoever has the microphone on, which nobody may overlook: the overlay that they hold, or theirs again as soon as it is
 * free. Null until then.
 */
export function keepOverlay(
  held: OverlayHandle | null,
  options: OverlayOpenOptions,
  failureStaysMs = Number.POSITIVE_INFINITY,
): OverlayHandle | null {
  if (held?.isOwner() && !held.window.isDestroyed()) return held;
  return overlayIsFree(failureStaysMs) ? openAutomationOverlay(undefined, options) : null;
}

/**
 * A run and a question stay, and a failure for the time given. A settle card gives way, one that wants an answer once it
 * could be read.
 */
export function overlayIsFree(failureStaysMs: number): boolean {
  if (stripOwnerNow()) return false;
  const settle = overlaySettleCardNow();
  if (settle) return !settle.mandatory || msSince(settle.paintedAtMs) >= SETTLE_DWELL_MS;
  if (overlayOwnerKind() === "error") return msSince(overlay.paintedAtMs) >= failureStaysMs;
  return overlayOwnerKind() === null || overlayOwnerKind() === "recording";
}

/** Leaves a failure on screen until it is answered or somebody else needs the overlay. */
export function parkFailurePane(handle: OverlayHandle): void {
  handle.endRun();
  void handle.waitForUserResponse().then(handle.destroyIfOwner);
}

function chooseChrome(cursorRing: boolean, { agentChrome, forceAgentChrome }: OverlayOpenOptions): OverlayChrome {
  if (forceAgentChrome) return "agent";
  const enabled = getSettings().appearance?.agentOverlay !== "card";
  return enabled && (cursorRing || agentChrome) ? "agent" : "card";
}
