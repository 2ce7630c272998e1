import type { OverlayState, QuestionState } from "../../../shared/chrome/overlayState.ts";
import { currentOverlayGeneration, registerOverlayWait } from "../current.ts";
import { presses } from "./presses.ts";
import { extendSettleHold } from "./settle.ts";

export const PICK_FLOW_MAX_MS = 180_000;
export const PICK_STEP_TIMEOUT_MS = 60_000;

/** The generations whose overlay a correction holds, as often as it does. */
const held: number[] = [];

/** While a correction asks on the overlay, Cancel there answers its question and ends no run. */
export function correctionLadderOwnsOverlay(): boolean {
  return held.includes(currentOverlayGeneration());
}

/** Marks the overlay of this generation as a correction's own; answers how to let go. */
export function holdCorrectionOverlay(generation: number): () => void {
  let holding = true;
  held.push(generation);
  return () => {
    if (holding) held.splice(held.indexOf(generation), 1);
    holding = false;
  };
}

export type CorrectionPane = Pick<
  QuestionState,
  "headline" | "question" | "options" | "hint" | "cancelLabel" | "consequence"
>;

/** Paints one question of a correction and waits for its answer; null when none came in time. */
export function ask(
  paint: (state: OverlayState) => boolean,
  generation: number,
  deadlineMs: number,
  pane: CorrectionPane,
): Promise<string | null> {
  const left = deadlineMs - Date.now();
  if (left <= 0 || !paint({ kind: "question", ...pane })) return Promise.resolve(null);
  extendSettleHold();
  const { promise, resolve } = Promise.withResolvers<string | null>();
  const release = holdCorrectionOverlay(generation);
  const unanswered = () => end(null);
  const answered = (choice: string) => {
    if (generation === currentOverlayGeneration()) end(choice);
  };
  const cancelled = () => {
    if (generation === currentOverlayGeneration()) end(null);
  };
  const timer = setTimeout(unanswered, Math.min(PICK_STEP_TIMEOUT_MS, left));
  const unregister = registerOverlayWait(generation, unanswered);
  presses.on("answer", answered).on("cancel", cancelled);
  return promise;

  function end(choice: string | null): void {
    clearTimeout(timer);
    unregister();
    presses.off("answer", answered).off("cancel", cancelled);
    release();
    resolve(choice);
  }
}
