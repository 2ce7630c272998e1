import { type Point, screen } from "electron";
import type { OverlayStep, RunningState } from "../../../shared/chrome/overlayState.ts";
import type { LaneChip } from "../../../shared/runs/lane.ts";
import { log } from "../../base/log.ts";
import type { InputEvent } from "../../platform/contract.ts";
import { desktop } from "../../platform/desktop.ts";
import { screenIsLocked } from "../../platform/idleness/idle.ts";
import { hudTrace } from "../trace/hudTrace.ts";
import { setOverlayClickThroughLock } from "../window/clickThrough.ts";
import { cancelAutomationByUser } from "./cancelAutomation.ts";
import { createEscStop } from "./escStop.ts";
import { leaveEscToMonitor } from "./escWhileWaiting.ts";

const RESUME_AFTER_MS = 3000;
const PUSH_THROTTLE_MS = 250;
const FLIGHT_GRACE_MS = 250;
const FLIGHT_LOST_MS = 30_000;
const FLIGHT_RETRO_CANCEL_MS = 1000;
const STILL_MOVE_PX = 2;
const HUMAN_ACTIVITY_MIN_EVENTS = 2;

export interface ActivityHooks {
  onPause?: () => void;
  onResume?: () => void;
  onEscape?: () => void;
  showPausedBanner?: boolean;
}

export interface UserActivityMonitor {
  setSteps(steps: OverlayStep[]): void;
  setLane(lane: LaneChip | null): void;
  setTaskName(name: string | null): void;
  /** The engine says when its own input begins and ends; such input is nobody's. */
  setInputFlightActive(active: boolean): void;
  /** Whether a person used keyboard or mouse buttons during the run. */
  sawHumanActivity(): boolean;
  stop(): void;
}

/**
 * Leaves the workstation to whoever touches it: a person's input pauses the run, three seconds without any let it go on,
 * and Esc stops it. Where input can't be heard the run goes on without pausing.
 */
export function startUserActivityMonitor(
  overlay: { setState(state: RunningState): void },
  hooks: ActivityHooks = {},
): UserActivityMonitor {
  const { showPausedBanner = true } = hooks;
  const shown: Pick<RunningState, "steps" | "lane" | "taskName"> = { steps: [] };
  let stopped = false;
  let pausedAtMs: number | null = null;
  let pausedBy: InputEvent["kind"] = "key";
  let resumeTimer: NodeJS.Timeout | undefined;
  let paintedAtMs = 0;
  let flights = 0;
  let inFlight = false;
  let landing: NodeJS.Timeout | undefined;
  let flightEndedAtMs: number | null = null;
  let humanActionsAtMs: number[] = [];
  let pointer: Point = pointerNow();
  const counts = { pauses: 0, retro: 0, still: 0 };

  const escStop = createEscStop({ cancel: cancelFromEsc });
  const stopHearing = desktop().hearInput(heard);
  const giveEscBack = leaveEscToMonitor();

  function heard(event: InputEvent): void {
    if (event.kind === "move" && !hasMoved(event)) return;
    if (!stopped && !inFlight) noteActivity(event);
    if (event.kind === "key") escStop.keydown(event.keycode, inFlight);
  }

  /** A resting hand, or a table that is knocked against, moves the pointer by a pixel. */
  function hasMoved({ x, y }: { x: number; y: number }): boolean {
    const from = pointer;
    pointer = { x, y };
    if (Math.abs(x - from.x) >= STILL_MOVE_PX || Math.abs(y - from.y) >= STILL_MOVE_PX) return true;
    if (!stopped && !inFlight) counts.still += 1;
    return false;
  }

  function noteActivity({ kind }: InputEvent): void {
    const now = Date.now();
    const begins = pausedAtMs === null;
    pausedAtMs = now;
    if (kind === "key" || kind === "button") humanActionsAtMs.push(now);
    clearTimeout(resumeTimer);
    resumeTimer = setTimeout(() => resume(`resumed after=${RESUME_AFTER_MS}ms by=${pausedBy}`), RESUME_AFTER_MS);
    if (begins || now - paintedAtMs >= PUSH_THROTTLE_MS) paint();
    if (!begins) return;
    counts.pauses += 1;
    pausedBy = kind;
    hudTrace("monitor", `paused by=${kind} sinceFlightEndMs=${flightEndedAtMs === null ? "-" : now - flightEndedAtMs}`);
    callHook("pause", hooks.onPause);
  }

  function resume(told: string): void {
    clearTimeout(resumeTimer);
    // What the agent typed into a locked screen would be lost.
    if (screenIsLocked()) {
      resumeTimer = setTimeout(() => resume(told), RESUME_AFTER_MS);
      return;
    }
    pausedAtMs = null;
    hudTrace("monitor", told);
    callHook("pause", hooks.onResume);
    paint();
  }

  function startFlight(): void {
    flights += 1;
    clearTimeout(landing);
    // An engine that hangs never tells the end, and the person must still get through to the overlay, and to Esc.
    landing = setTimeout(landed, FLIGHT_LOST_MS);
    inFlight = true;
    escStop.flightStarted();
    // The engine tells of its input a little late: what was just taken for a person's was its own.
    const now = Date.now();
    humanActionsAtMs = humanActionsAtMs.filter((at) => at < now - FLIGHT_RETRO_CANCEL_MS);
    if (pausedAtMs !== null && now - pausedAtMs <= FLIGHT_RETRO_CANCEL_MS) {
      counts.retro += 1;
      resume(`retro-cancelled by=${pausedBy} lateMs=${now - pausedAtMs}`);
    }
    setOverlayClickThroughLock(true);
  }

  function endFlight(): void {
    flights = Math.max(0, flights - 1);
    if (flights > 0) return;
    flightEndedAtMs = Date.now();
    clearTimeout(landing);
    landing = setTimeout(landed, FLIGHT_GRACE_MS);
  }

  function landed(): void {
    flights = 0;
    inFlight = false;
    setOverlayClickThroughLock(false);
  }

  function paint(): void {
    if (stopped) return;
    paintedAtMs = Date.now();
    const banner = showPausedBanner && pausedAtMs !== null ? { pausedAtMs, resumeAfterMs: RESUME_AFTER_MS } : {};
    overlay.setState({ kind: "running", ...shown, ...banner, escToStop: stopHearing !== null });
  }

  function cancelFromEsc(): void {
    callHook("onEscape", hooks.onEscape);
    cancelAutomationByUser();
  }

  return {
    setSteps(steps) {
      shown.steps = steps;
      paint();
    },
    setLane(lane) {
      shown.lane = lane ?? undefined;
      paint();
    },
    setTaskName(name) {
      shown.taskName = name?.trim() || undefined;
      paint();
    },
    setInputFlightActive(active) {
      if (stopped) return;
      if (active) startFlight();
      else endFlight();
    },
    sawHumanActivity: () => humanActionsAtMs.length >= HUMAN_ACTIVITY_MIN_EVENTS,
    stop() {
      if (stopped) return;
      stopped = true;
      stopHearing?.();
      giveEscBack(escStop.pending());
      escStop.stop();
      clearTimeout(resumeTimer);
      clearTimeout(landing);
      if (pausedAtMs !== null) callHook("pause", hooks.onResume);
      landed();
      if (counts.pauses > 0 || counts.still > 0) {
        hudTrace("monitor", `done pauses=${counts.pauses} retro=${counts.retro} still=${counts.still}`);
      }
    },
  };
}

function pointerNow(): Point {
  const point = screen.getCursorScreenPoint();
  // The hook tells physical pixels; only Windows has others.
  return screen.dipToScreenPoint ? screen.dipToScreenPoint(point) : point;
}

function callHook(name: string, hook: (() => void) | undefined): void {
  try {
    hook?.();
  } catch (error) {
    log("UserActivityMonitor", `${name} hook threw: ${error}`);
  }
}
