import { log } from "../../base/log.ts";
import { parseThinkingDelta } from "../../engine/output/watchLines.ts";
import type { RunWatch, ScreenRun } from "../../engine/ports.ts";
import { liveOverlayWindow, overlayIsAgentChrome } from "../current.ts";
import { progressLineNow } from "../progress.ts";
import { isLiveCallOverlayActive } from "../side/liveCall.ts";
import { flushHudMotionToRun } from "./consoleLines.ts";
import { closeRunJournal, flushHudPendingToRun, openRunJournal } from "./hudTrace.ts";

/** Joins an engine run to the overlay above it: its thinking moves the progress line, the overlay's lines go into its journal. */
export function openAgentLane({ journal }: ScreenRun): RunWatch {
  const { open, reason, phase } = hudLaneDecision();
  const decision = `lanes=${open ? "open" : "closed"} reason=${reason} phase=${phase} glass=frost frames=off`;
  journal(`[hud] ${decision}\n`);
  log("hud", decision);
  openRunJournal(journal);
  flushHudMotionToRun();
  flushHudPendingToRun();
  return {
    env: open ? { CORVANE_CUA_STREAM_THINKING: "1" } : {},
    takeLine(line) {
      const thinking = open ? parseThinkingDelta(line) : null;
      if (thinking !== null) progressLineNow()?.think(thinking);
      return thinking !== null;
    },
    end: () => closeRunJournal(journal),
  };
}

/** Whether somebody sees the engine think, and if not, why. */
function hudLaneDecision() {
  const phase = progressLineNow()?.phase() ?? "none";
  const closed = !liveOverlayWindow()
    ? "no-overlay"
    : !overlayIsAgentChrome()
      ? "card-chrome"
      : phase === "none"
        ? "no-progress-hud"
        : phase === "ended"
          ? "run-ended"
          : isLiveCallOverlayActive()
            ? "live-call"
            : null;
  return { open: closed === null, reason: closed ?? "agent-chrome", phase };
}
