/*
 * Ties one engine run to the overlay from its start to its end. Opening takes one decision on
 * whether the engine's thinking and pictures are wanted, begins a shield session and puts a new
 * lane into `shield.lane`; the returned watch then carries the environment, hears each line and
 * undoes the setup in `end`. That shared slot is the gate: once another lane sits in it, the old
 * one moves neither progress line nor pointer, and its end leaves the new lane in place.
 */
import { log } from "../../base/log.ts";
import {
  type CaptureMode,
  isWatchLine,
  parseBackdropEvent,
  parseCaptureMode,
  parsePointerHold,
  parseThinkingDelta,
} from "../../engine/output/watchLines.ts";
import type { RunWatch, ScreenRun } from "../../engine/ports.ts";
import { engineAtLeast } from "../../engine/version/versionInfo.ts";
import { liveOverlayWindow, overlayIsAgentChrome } from "../current.ts";
import { stopHudLiveBackdrop } from "../glass/camera/hudLive.ts";
import {
  discardFramesFolder,
  type FrameLane,
  forgetEngineFrame,
  handleAgentBackdropEvent,
  makeFramesFolder,
} from "../glass/engineFrames.ts";
import { overlayGlassNow } from "../glass/glassMode.ts";
import { holdCursorRing } from "../pointer/agentPointer.ts";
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

/** The first engine that announces its screenshots. */
const SHIELD_MIN_ENGINE = "0.3.42";

/** What the engine of one run tells the overlay. A new lane takes the place of the old one. */
interface AgentLaneSession {
  /** Null while nobody would see them. */
  frames: FrameLane | null;
  /**
   * Null until the engine reports a mode, afterwards the last one it reported.
   */
  captureMode: CaptureMode["mode"] | null;
}

/**
 * Joins an engine run to the overlay above it: the shield keeps our windows out of its pictures, these lie under the
 * glass, its thinking moves the progress line, and the overlay's lines go into its journal.
 */
export function openAgentLane({ protectFile, journal }: ScreenRun): RunWatch {
  // Taken once for the whole run: an overlay that appears later turns on neither thinking nor
  // frames for it.
  const { open, reason, phase, glass } = hudLaneDecision();
  const backdropDir = open ? makeFramesFolder() : null;
  const decision = `lanes=${open ? "open" : "closed"} reason=${reason} phase=${phase} glass=${glass} frames=${backdropDir ? "on" : "off"}`;
  journal(`[hud] ${decision}\n`);
  log("hud", decision);
  const session = beginCaptureShieldSession(protectFile, { engineHandshakes: engineAtLeast(SHIELD_MIN_ENGINE) });
  const lane = beginAgentLaneSession(backdropDir, journal);
  // With a closed lane the two optional variables are absent from `env` rather than empty, since
  // spreading `false` or null adds no key.
  return {
    env: {
      CORVANE_CUA_PROTECT_FILE: protectFile,
      ...(open && { CORVANE_CUA_STREAM_THINKING: "1" }),
      ...(backdropDir && { CORVANE_CUA_BACKDROP_DIR: backdropDir }),
    },
    // Answers true only for a line that the shield took. Lines that the lane itself uses still
    // answer false.
    takeLine(line) {
      // A thought may quote anything, also the shield's own words.
      if (!isWatchLine(line) && handleCaptureShieldStderrLine(line)) return true;
      if (shield.lane === lane) hearEngine(lane, line, open);
      return false;
    },
    // The journal closes first, so anything traced during the teardown waits for the next run. The
    // folder goes last, when this lane's `isOpen` already answers false.
    end() {
      closeRunJournal(journal);
      endAgentLaneSession(lane);
      endCaptureShieldSession(session);
      if (backdropDir) discardFramesFolder(backdropDir);
    },
  };
}

/** Whether somebody sees the engine think, and if not, why. */
export function hudLaneDecision() {
  const phase = progressLineNow()?.phase() ?? "none";
  // The first case that matches gives the reason: with no window and an ended run it is
  // "no-overlay", not "run-ended".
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
  return { open: closed === null, reason: closed ?? "agent-chrome", phase, glass: overlayGlassNow() };
}

/**
 * Decides anew on each call, whereas a running lane keeps the answer it was opened with.
 */
export function progressHudListening(): boolean {
  return hudLaneDecision().open;
}

function beginAgentLaneSession(backdropDir: string | null, journal: RunJournal): AgentLaneSession {
  // `isOpen` may name `lane` inside its own initializer because it reads it only when called. It
  // answers false until the slot is filled below.
  const lane: AgentLaneSession = {
    frames: backdropDir ? { backdropDir, lastSeq: -1, isOpen: () => shield.lane === lane } : null,
    captureMode: null,
  };
  stopHudLiveBackdrop("run");
  forgetEngineFrame();
  // Stored before the shield is applied, as that call takes no argument which could carry the new
  // lane.
  shield.lane = lane;
  applyCaptureShield();
  holdCursorRing(false);
  // Must come before both flushes: without an open journal the pending lines would be dropped
  // unwritten, and the motion line would miss this run's journal.
  openRunJournal(journal);
  flushHudMotionToRun();
  flushHudPendingToRun();
  return lane;
}

function endAgentLaneSession(lane: AgentLaneSession): void {
  // A run may end after its successor began. It must not empty the successor's slot or let go of
  // its cursor ring.
  if (shield.lane !== lane) return;
  shield.lane = null;
  applyCaptureShield();
  holdCursorRing(false);
}

function hearEngine(lane: AgentLaneSession, line: string, hudListens: boolean): void {
  // Compared with null and not by truthiness, so an empty delta would still reach the progress
  // line.
  const thinking = hudListens ? parseThinkingDelta(line) : null;
  if (thinking !== null) progressLineNow()?.think(thinking);
  const capture = parseCaptureMode(line);
  if (capture) noteAgentCaptureMode(lane, capture);
  const frame = parseBackdropEvent(line);
  // Not awaited, so a picture being handled does not hold up the lines after it.
  if (frame && lane.frames) void handleAgentBackdropEvent(lane.frames, frame);
  const pointer = parsePointerHold(line);
  if (pointer) holdCursorRing(pointer.hold === "on", pointer.hold === "on" ? pointer.ms : null);
}

function noteAgentCaptureMode(lane: AgentLaneSession, { mode }: CaptureMode): void {
  lane.captureMode = mode;
  // Only "exclude" marks the shield session as having spoken; any other mode is just remembered on
  // the lane.
  if (mode === "exclude" && shield.session) shield.session.spoke = true;
  applyCaptureShield();
}
