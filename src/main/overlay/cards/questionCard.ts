import type { QuestionState } from "../../../shared/chrome/overlayState.ts";
import { log } from "../../base/log.ts";
import { at } from "../../base/time/timing.ts";
import { currentOverlayGeneration, registerOverlayWait } from "../current.ts";
import { type OverlayOpenOptions, openAutomationOverlay } from "../openAutomationOverlay.ts";
import type { OverlayHandle } from "../ownerHandle.ts";
import { presses } from "../waits/presses.ts";

/** How the cards of a visit look: the frame around the display, with no run at work in it. */
export const VISIT_CARD: OverlayOpenOptions = { cursorRing: false, agentChrome: true, forceAgentChrome: true };

/** A question that borrows the overlay until it is answered, runs out, or loses the overlay. */
export interface QuestionCard {
  /** Asks anew on the same card. */
  update(question: QuestionState, closesAtMs: number): void;
  /** Takes the card down; nobody hears of an end. */
  close(): void;
}

interface Asking<A> {
  look: OverlayOpenOptions;
  question: QuestionState;
  closesAtMs: number;
  /** What a label means; null lets the card ask again. */
  answerFor(label: string, pressedOnOverlay: boolean): A | null;
  /** Told once at most, when the card is gone. "superseded": the overlay has another owner, or its window closed. */
  onEnd(end: A | "timeout" | "superseded"): void;
}

/** Takes the overlay from whoever has it, so callers ask first whether they may. Null when it can't be shown. */
export function openQuestionCard<A>({ look, question, closesAtMs, answerFor, onEnd }: Asking<A>): QuestionCard | null {
  const handle = openWith(question, look);
  if (!handle) return null;
  let shown = question;
  let stopDeadline = at(closesAtMs, () => end("timeout"));
  const superseded = () => end("superseded");
  const unregister = registerOverlayWait(currentOverlayGeneration(), superseded);
  presses.on("answer", answered).on("closed", superseded);

  function answered(label: string, pressedOnOverlay = false): void {
    const answer = answerFor(label, pressedOnOverlay);
    // The page has disabled its buttons, and gets them back with the state.
    if (answer === null) handle?.setState(shown);
    else end(answer);
  }

  function end(how: A | "timeout" | "superseded"): void {
    close();
    onEnd(how);
  }

  function close(): void {
    stopDeadline();
    unregister();
    presses.off("answer", answered).off("closed", superseded);
    handle?.destroyIfOwner();
  }

  return {
    update(next, nextClosesAtMs) {
      shown = next;
      handle.setState(next);
      stopDeadline();
      stopDeadline = at(nextClosesAtMs, () => end("timeout"));
    },
    close,
  };
}

function openWith(question: QuestionState, look: OverlayOpenOptions): OverlayHandle | null {
  let handle: OverlayHandle | undefined;
  try {
    handle = openAutomationOverlay(undefined, look);
    handle.setState(question);
    return handle;
  } catch (error) {
    log("overlay", `a card could not be shown: ${error}`);
    handle?.destroyIfOwner();
    return null;
  }
}
