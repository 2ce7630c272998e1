/*
 * Sums up a state's kind in one word, which applyChromeState puts on the root as its agent mark; a
 * running state is split by whether it is paused, and an unknown kind counts as working.
 */
import type { PaintedOverlayState } from "../../../shared/chrome/overlayState.ts";

/** What the full-display chrome says at a glance. */
type ChromePhase = "working" | "paused" | "waiting" | "stopped" | "done" | "recording";

export function phaseOf(state: PaintedOverlayState): ChromePhase {
  switch (state.kind) {
    case "running":
      return state.pausedAtMs === undefined ? "working" : "paused";
    case "question":
    case "settle":
      return "waiting";
    case "error":
      return "stopped";
    case "success":
      return "done";
    case "recording":
      return "recording";
    default:
      return "working";
  }
}
