import { currentOverlayGeneration, overlay, registerOverlayWait } from "../current.ts";
import { presses } from "./presses.ts";

const ANSWER_TYPING_MAX_MS = 15 * 60_000;
const ANSWER_TYPING_RECHECK_MS = 5000;

export type UserResponse = "retry" | "dismiss";

export interface Wait<T> {
  promise: Promise<T>;
  dispose(): void;
}

/**
 * Waits for Retry or Dismiss. A press ends every such wait, but one on the overlay never that of a run on a call's card,
 * which has no generation. A new owner of the overlay, the time limit and `dispose` end it as a dismissal.
 */
export function awaitOverlayUserResponse(timeoutMs?: number, generation?: number): Wait<UserResponse> {
  const { promise, resolve } = Promise.withResolvers<UserResponse>();
  const heard =
    (response: UserResponse) =>
    (pressedOnOverlay = false) => {
      if (pressedOnOverlay && generation === undefined) return;
      // The overlay is a run's again, though the next try paints only in a moment.
      if (response === "retry" && generation === currentOverlayGeneration()) overlay.ownerKind = "running";
      end(response);
    };
  const [retry, dismiss] = [heard("retry"), heard("dismiss")];
  const expire = () => end("dismiss");
  const timer = Number.isFinite(timeoutMs) ? setTimeout(expire, Math.max(0, Number(timeoutMs))) : undefined;
  const unregister = generation === undefined ? undefined : registerOverlayWait(generation, expire);
  presses.on("retry", retry).on("dismiss", dismiss);

  function end(response: UserResponse): void {
    presses.off("retry", retry).off("dismiss", dismiss);
    clearTimeout(timer);
    unregister?.();
    resolve(response);
  }
  return { promise, dispose: expire };
}

export interface AnswerWaitOptions {
  /** A person who types keeps the question open no longer than this. */
  holdUntilMs?: number;
  /** Told, and the wait ended, once the overlay has a new owner or is closed. Without it the wait goes on. */
  onSuperseded?: () => void;
  /** Ends the wait without an answer: whoever asked wants none any more. */
  withdrawn?: AbortSignal;
}

/**
 * Waits for the answer to the question that this generation painted; null when none came. A run on a call's card has no
 * generation: what is pressed on the overlay answers the card that stands there, and never that run.
 */
export function awaitOverlayAnswer(
  generation: number | null,
  timeoutMs: number,
  { holdUntilMs, onSuperseded, withdrawn }: AnswerWaitOptions = {},
): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  const holdLimit = Math.min(Date.now() + ANSWER_TYPING_MAX_MS, holdUntilMs ?? Number.POSITIVE_INFINITY);
  let timer = setTimeout(expire, timeoutMs);
  presses.on("answer", answered);
  withdrawn?.addEventListener("abort", () => end(null), { once: true });
  const unregister = onSuperseded && generation !== null ? registerOverlayWait(generation, superseded) : undefined;
  if (onSuperseded) presses.on("closed", superseded);
  if (onSuperseded && generation !== currentOverlayGeneration()) superseded();
  return promise;

  function answered(choice: string, pressedOnOverlay = false): void {
    if (generation === null ? !pressedOnOverlay : generation === currentOverlayGeneration()) end(choice);
  }

  function expire(): void {
    const left = holdLimit - Date.now();
    if (overlay.answerTyping && left > 0) timer = setTimeout(expire, Math.min(ANSWER_TYPING_RECHECK_MS, left));
    else end(null);
  }

  function superseded(): void {
    end(null);
    onSuperseded?.();
  }

  function end(answer: string | null): void {
    clearTimeout(timer);
    presses.off("answer", answered).off("closed", superseded);
    unregister?.();
    resolve(answer);
  }
}
