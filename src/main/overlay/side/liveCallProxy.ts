import type { OverlayStep } from "../../../shared/chrome/overlayState.ts";
import type { OverlayHandle } from "../ownerHandle.ts";
import { hideCursorRing, syncCursorRingToOverlay } from "../pointer/agentPointer.ts";
import { awaitOverlayAnswer, awaitOverlayUserResponse } from "../waits/answers.ts";
import { getLiveCallWindowForProxy, showOnStrip, stripOwnerNow } from "./liveCall.ts";
import { readingMs, type StripOwner } from "./strip.ts";

/**
 * Stands in for the overlay during a phone call, and shows the run as one line on the call's card; null without that
 * card. It has no generation: whoever takes the card's strip, or opens the overlay, supersedes it.
 */
export function liveCallProxyHandle(initialStep: OverlayStep | undefined, ringAllowed: boolean): OverlayHandle | null {
  const firstWindow = getLiveCallWindowForProxy();
  if (!firstWindow) return null;
  const sinceMs = Date.now();
  const firstStep = initialStep ?? { id: "start", title: "Getting started", startedAtMs: sinceMs };
  const owner: StripOwner = { sinceMs, state: { kind: "running", steps: [firstStep] } };
  const isOwner = () => stripOwnerNow() === owner;
  show();

  function show(): void {
    showOnStrip(owner);
    syncCursorRingToOverlay(owner.state, { ringAllowed, isCurrentOwner: true });
  }

  function leave(): boolean {
    if (!isOwner()) return false;
    showOnStrip(null);
    hideCursorRing();
    return true;
  }

  return {
    get window() {
      return getLiveCallWindowForProxy() ?? firstWindow;
    },
    isOwner,
    setState(state) {
      if (!isOwner()) return;
      owner.state = state;
      show();
    },
    leave,
    async waitForUserResponse(timeoutMs = Number.POSITIVE_INFINITY) {
      const response = await awaitOverlayUserResponse(Math.min(timeoutMs, readingMs(owner))).promise;
      return isOwner() ? response : "dismiss";
    },
    waitForAnswer: (timeoutMs, { withdrawn } = {}) =>
      awaitOverlayAnswer(null, timeoutMs, { withdrawn, holdUntilMs: Date.now() }),
    endRun() {},
    supportsSettle: false,
    waitForSettleVerdict: async () => ({ kind: "expired" }),
    destroy: leave,
    destroyIfOwner: leave,
  };
}
