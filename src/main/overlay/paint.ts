import type { BrowserWindow } from "electron";
import { IPC } from "../../shared/channels/index.ts";
import type { OverlayState, QuestionState } from "../../shared/chrome/overlayState.ts";
import { clamp } from "../../shared/clamp.ts";
import { sendTo } from "../webApp/broadcast.ts";
import { currentOverlayGeneration, liveOverlayWindow, overlay, overlayIsAgentChrome } from "./current.ts";
import { syncBackdrop } from "./glass/backdrops.ts";
import { overlayGlass } from "./glass/glassMode.ts";
import { glassSeedAwaited } from "./glass/seed.ts";
import type { SharedWindow } from "./overlayWindow.ts";
import { showOnPage } from "./page.ts";
import { syncCursorRingToOverlay } from "./pointer/agentPointer.ts";
import { clearProgressLine, type ProgressLine } from "./progress.ts";
import { isRunOnCallCard } from "./side/strip.ts";
import { canTeachLiveRun } from "./waits/teach.ts";
import { rehomeAgentChrome } from "./window/bounds.ts";
import { lendKeyboard, takeDecisionKeyboard } from "./window/keyboard.ts";

/** Who paints: where, for which generation, and its progress line when it has one. */
export interface Painter {
  shared: SharedWindow;
  generation: number;
  ringAllowed: boolean;
  progress: ProgressLine | null;
}

/** Tells one paint from the next, whoever paints. */
let paints = 0;

/**
 * Puts a state on the overlay's page. A superseded owner's state still gets there, but only the current owner's counts
 * for what the rest of the program asks of the overlay.
 */
export function paintState(painter: Painter, state: OverlayState): void {
  const { window } = painter.shared;
  if (window.isDestroyed()) return;
  paints += 1;
  if (isOwner(painter)) paintOwnerState(window, painter, state);
  else send(window, withoutPms(state));
  // What was up before a call leaves the pointer to the run on that call's card.
  if (isRunOnCallCard()) return;
  syncCursorRingToOverlay(state, { ringAllowed: painter.ringAllowed, isCurrentOwner: isOwner(painter) });
}

/** The microphone's level, for the card of a visit that is being recorded. Too late is as good as never. */
export function sendScribeLevel(level: number): void {
  const window = liveOverlayWindow();
  if (!window || overlay.ownerKind !== "recording" || window.webContents.isLoadingMainFrame()) return;
  sendTo(window, IPC.EVENT_SCRIBE_LEVEL, Number.isFinite(level) ? clamp(level, 0, 1) : 0);
}

function paintOwnerState(window: BrowserWindow, painter: Painter, state: OverlayState): void {
  noteOwnerState(state);
  if (state.kind === "question" && state.allowCustom) lendKeyboard(window);
  if (state.kind === "running" && state.pausedAtMs === undefined && overlayIsAgentChrome()) rehomeAgentChrome(window);
  send(window, shownState(window, painter, state));
  const { progress } = painter;
  const progressWasShowing = progress?.phase() === "showing";
  if (!progress) clearProgressLine(window);
  else if (state.kind !== "recording") progress.follow(state);
  syncBackdrop(window, progressWasShowing);
}

function isOwner({ generation }: Painter): boolean {
  return generation === currentOverlayGeneration();
}

function noteOwnerState(state: OverlayState): void {
  overlay.ownerKind = state.kind;
  overlay.paintedAtMs = Date.now();
  overlay.settleCard =
    state.kind === "settle"
      ? { mandatory: state.mandatory === true, paintedAtMs: state.settledAtMs ?? Date.now() }
      : null;
  overlay.answerTyping = false;
}

function shownState(window: BrowserWindow, painter: Painter, state: OverlayState): OverlayState {
  if (state.kind === "running" && !state.teach && canTeachLiveRun()) return { ...state, teachLive: true };
  if (state.kind !== "question" || !state.takeKeyboard) return withoutPms(state);
  const question = withoutPms(state) as QuestionState;
  const paint = paints;
  const keyboardHeld = takeDecisionKeyboard(window, state.keyboardPms ?? null, {
    stillAsked: () => paints === paint && isOwner(painter),
    taken: () => send(window, { ...question, keyboardHeld: true }),
  });
  return { ...question, keyboardHeld };
}

function withoutPms(state: OverlayState): OverlayState {
  if (state.kind !== "question") return state;
  const { keyboardPms: _, ...question } = state;
  return question;
}

function send(window: BrowserWindow, state: OverlayState): void {
  showOnPage(window, IPC.EVENT_AUTOMATION_STATE, {
    ...state,
    chrome: overlay.chrome,
    glass: overlayGlass(),
    ...(glassSeedAwaited(window) && { glassSeed: true }),
  });
}
