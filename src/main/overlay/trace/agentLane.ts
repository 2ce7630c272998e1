import { log } from "../../base/log.ts";
import { type CaptureMode, isWatchLine, parseCaptureMode, parseThinkingDelta } from "../../engine/output/watchLines.ts";
import type { RunWatch, ScreenRun } from "../../engine/ports.ts";
import { liveOverlayWindow, overlayIsAgentChrome } from "../current.ts";
import { progressLineNow } from "../progress.ts";
import {
  applyCaptureShield,
  beginCaptureShieldSession,
  endCaptureShieldSession,
  handleCaptureShieldStderrLine,
} from "../shield/captureShield.ts";
import { shield } from "../shield/shieldState.ts";
import { isLiveCallOverlayActive } from "../side/liveCall.ts";
import { flushHudMotionToRun } from "./consoleLines.ts";
import { closeRunJournal, flushHudPendingToRun, openRunJournal, type RunJournal } from "./hudTrace.ts";

/** What the engine of one run has said of its screenshots. A new lane takes the place of the old one. */
interface AgentLaneSession {
  captureMode: CaptureMode["mode"] | null;
}

/**
 * Joins an engine run to the overlay above it: the shield keeps our windows out of its pictures, its thinking moves the
 * progress line, and the overlay's lines go into its journal.
 */
export function openAgentLane({ protectFile, journal }: ScreenRun): RunWatch {
  const { open, reason, phase } = hudLaneDecision();
  const decision = `lanes=${open ? "open" : "closed"} reason=${reason} phase=${phase} glass=frost frames=off`;
  journal(`[hud] ${decision}\n`);
  log("hud", decision);
  const session = beginCaptureShieldSession(protectFile, { engineHandshakes: false });
  const lane = beginAgentLaneSession(journal);
  return {
    env: {
      CORVANE_CUA_PROTECT_FILE: protectFile,
      ...(open && { CORVANE_CUA_STREAM_THINKING: "1" }),
    },
    takeLine(line) {
      // A thought may quote anything, also the shield's own words.
      if (!isWatchLine(line) && handleCaptureShieldStderrLine(line)) return true;
      if (shield.lane === lane) hearEngine(lane, line, open);
      return false;
    },
    end() {
      closeRunJournal(journal);
      endAgentLaneSession(lane);
      endCaptureShieldSession(session);
    },
  };
}

function beginAgentLaneSession(journal: RunJournal): AgentLaneSession {
  const lane = { captureMode: null };
  shield.lane = lane;
  applyCaptureShield();
  openRunJournal(journal);
  flushHudMotionToRun();
  flushHudPendingToRun();
  return lane;
}

function endAgentLaneSession(lane: AgentLaneSession): void {
  if (shield.lane !== lane) return;
  shield.lane = null;
  applyCaptureShield();
}

function hearEngine(lane: AgentLaneSession, line: string, hudListens: boolean): void {
  const thinking = hudListens ? parseThinkingDelta(line) : null;
  if (thinking !== null) progressLineNow()?.think(thinking);
  const capture = parseCaptureMode(line);
  if (capture) noteAgentCaptureMode(lane, capture);
}

function noteAgentCaptureMode(lane: AgentLaneSession, { mode }: CaptureMode): void {
  lane.captureMode = mode;
  if (mode === "exclude" && shield.session) shield.session.spoke = true;
  applyCaptureShield();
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
