import type { PaintedOverlayState } from "../../../shared/chrome/overlayState.ts";

/** Shorter than this, words at the end of one narration and the start of the next are alike by chance. */
const OVERLAP_MIN = 16;

/** What the new narration adds to the one shown: nothing (""), more words, or null when it is another one. */
export function narrationDelta(shown: string, next: string): string | null {
  const [previous, words] = [shown.replace(/^…/, ""), next.replace(/^…/, "")];
  if (previous.endsWith(words) || previous.startsWith(words)) return "";
  if (words.startsWith(previous)) return words.slice(previous.length);
  for (let length = Math.min(previous.length, words.length) - 1; length >= OVERLAP_MIN; length -= 1) {
    if (previous.endsWith(words.slice(0, length))) return words.slice(length);
  }
  return null;
}

interface LineFacts {
  phase: string | undefined;
  decision: boolean;
  /** The run has something to show. */
  visible: boolean;
  /** The line was left standing under a question. */
  held: boolean;
  empty: boolean;
}

export function progressLineVisible({ phase, decision, visible, held, empty }: LineFacts): boolean {
  if (phase === "waiting") return held && !empty;
  return (phase === "working" || phase === "paused") && !decision && (visible || (held && !empty));
}

/** A question in the middle of a run leaves the line where it is; whatever ends the run takes it away. */
export function lineHeldAfterState(state: PaintedOverlayState, held: boolean, wasShown: boolean): boolean {
  if (state.chrome !== "agent") return false;
  if (state.kind === "running") return held;
  return state.kind === "question" && !state.noCancel && (held || wasShown);
}

/** Eases out, but never slower than 120 px a second, and never past its goal. */
export function glideToward(current: number, goal: number, elapsedMs: number): number {
  const left = goal - current;
  const eased = Math.abs(left) * (1 - Math.exp(-elapsedMs / 380));
  const least = Math.min(Math.abs(left), (120 * elapsedMs) / 1000);
  return current + Math.sign(left) * Math.max(eased, least);
}
