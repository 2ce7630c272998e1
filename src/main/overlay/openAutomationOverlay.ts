import type { OverlayChrome, OverlayStep } from "../../shared/chrome/overlayState.ts";
import { getSettings } from "../base/settings.ts";
import { nextOverlayGeneration, overlay } from "./current.ts";
import { resetBackdrops } from "./glass/backdrops.ts";
import { refreshOverlayGlass } from "./glass/glassMode.ts";
import { takeOverlayWindow } from "./overlayWindow.ts";
import { createOwnerHandle, type OverlayHandle } from "./ownerHandle.ts";
import { isLiveCallOverlayActive, showOnStrip } from "./side/liveCall.ts";
import { liveCallProxyHandle } from "./side/liveCallProxy.ts";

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
