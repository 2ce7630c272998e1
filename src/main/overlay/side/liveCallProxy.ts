import type { LiveCallCua } from "../../../shared/channels/clinic/automation.ts";
import type { OverlayState, OverlayStep } from "../../../shared/chrome/overlayState.ts";
import type { OverlayHandle } from "../ownerHandle.ts";
import { hideCursorRing, syncCursorRingToOverlay } from "../pointer/agentPointer.ts";
import type { AnswerWaitOptions } from "../waits/answers.ts";
import { awaitOverlayUserResponse } from "../waits/answers.ts";
import { presses } from "../waits/presses.ts";
import { getLiveCallWindowForProxy, pushLiveCallCua } from "./liveCall.ts";

/** The strip has no buttons: a failure stands there for long enough to read it. */
const LIVE_CALL_ERROR_AUTO_DISMISS_MS = 4000;

/**
 * Stands in for the overlay during a phone call, and shows the run as one line on the call's card; null without that
 * card. It owns no window and no generation, so nobody supersedes it.
 */
export function liveCallProxyHandle(initialStep: OverlayStep | undefined, ringAllowed: boolean): OverlayHandle | null {
  const firstWindow = getLiveCallWindowForProxy();
  if (!firstWindow) return null;
  const madeAtMs = Date.now();
  const { title, startedAtMs } = initialStep ?? { title: "Getting started", startedAtMs: madeAtMs };
  pushLiveCallCua({ kind: "running", title, startedAtMs });
  const syncPointer = (state: OverlayState) => syncCursorRingToOverlay(state, { ringAllowed, isCurrentOwner: true });
  syncPointer({ kind: "running", steps: [] });

  function clear(): true {
    pushLiveCallCua(null);
    hideCursorRing();
    return true;
  }

  return {
    get window() {
      return getLiveCallWindowForProxy() ?? firstWindow;
    },
    isOwner: () => true,
    setState(state) {
      pushLiveCallCua(lineOf(state, madeAtMs), state.kind !== "recording");
      syncPointer(state);
    },
    leave: clear,
    waitForUserResponse: (timeoutMs = LIVE_CALL_ERROR_AUTO_DISMISS_MS) =>
      awaitOverlayUserResponse(Math.min(timeoutMs, LIVE_CALL_ERROR_AUTO_DISMISS_MS)).promise,
    waitForAnswer: awaitAnswerFromElsewhere,
    endRun() {},
    supportsSettle: false,
    waitForSettleVerdict: async () => ({ kind: "expired" }),
    destroy: clear,
    destroyIfOwner: clear,
  };
}

function lineOf(state: OverlayState, madeAtMs: number): LiveCallCua {
  switch (state.kind) {
    case "running": {
      const step = state.steps.findLast(({ endedAtMs }) => endedAtMs === undefined) ?? state.steps.at(-1);
      const { title, startedAtMs } = step ?? state.teach ?? { title: "Working in the schedule", startedAtMs: madeAtMs };
      const detail = step?.thoughts?.trim().split("\n").at(-1)?.trim() || undefined;
      return { kind: "running", title, detail, startedAtMs, paused: state.pausedAtMs !== undefined };
    }
    case "success":
    case "settle":
      return { kind: "done", title: state.headline ?? "", detail: state.detail };
    case "error":
      return { kind: "error", detail: state.detail || state.headline || "" };
    case "recording":
      return { kind: "running", title: "Transcribing", startedAtMs: madeAtMs };
    case "question":
      return { kind: "running", title: "Deciding how to proceed", detail: state.question, startedAtMs: madeAtMs };
  }
}

/** What is pressed on the overlay answers the card that stands there, and never this run. */
function awaitAnswerFromElsewhere(timeoutMs: number, { withdrawn }: AnswerWaitOptions = {}): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  const timer = setTimeout(end, timeoutMs, null);
  presses.on("answer", answered);
  withdrawn?.addEventListener("abort", () => end(null), { once: true });
  return promise;

  function answered(choice: string, pressedOnOverlay = false): void {
    if (!pressedOnOverlay) end(choice);
  }

  function end(answer: string | null): void {
    clearTimeout(timer);
    presses.off("answer", answered);
    resolve(answer);
  }
}
