import type { BrowserWindow } from "electron";
import type { KeyboardPms } from "../../../shared/chrome/overlayState.ts";
import { personActedSinceRunEnd } from "../../engine/handOff/postRun.ts";
import { recordPostRunLine } from "../../engine/run/runTrace.ts";
import { desktop } from "../../platform/desktop.ts";
import { forceForegroundOwnWindow } from "../../platform/foreground.ts";
import { nativeHandleString } from "../../platform/ownWindow.ts";
import { noteSelfRefocus } from "../../webApp/presence.ts";
import { liveOverlayWindow, overlay } from "../current.ts";
import { mayTakeDecisionKeyboard } from "./decisionKeyboard.ts";
import { keepOverlayAboveTaskbar } from "./stacking/aboveTaskbar.ts";

let lentTo: BrowserWindow | null = null;

/** The overlay never takes the keyboard by itself; for a typed answer it is lent to it until the next owner comes. */
export function lendKeyboard(window: BrowserWindow): void {
  if (lentTo === window) return;
  lentTo = window;
  window.setFocusable(true);
  window.setSkipTaskbar(true);
}

export function takeKeyboardBack(window: BrowserWindow): void {
  if (lentTo !== window) return;
  lentTo = null;
  window.setFocusable(false);
  window.setSkipTaskbar(true);
}

/** The page tells that a person types an answer, and may ask for the keyboard; whether the overlay has it now. */
export function setOverlayTextEntry({ active, focus }: { active: boolean; focus: boolean }): boolean {
  overlay.answerTyping = active && overlay.ownerKind === "question";
  const window = liveOverlayWindow();
  if (!window || !focus || !overlay.answerTyping) return false;
  return focusOverlay(window);
}

/** While this holds, an open question waits for the person who answers it. */
export function answerTypingActive(): boolean {
  return overlay.answerTyping;
}

export function overlayHoldsForegroundNow(): boolean {
  const window = liveOverlayWindow();
  return window !== null && holdsForeground(window);
}

/** A question on screen, for as long as it is the latest. */
interface AskedQuestion {
  stillAsked(): boolean;
  /** The keyboard came after the question was painted. */
  taken(): void;
}

/** Moves the keyboard to a question's field if nobody needs it elsewhere; whether the overlay has it now. */
export function takeDecisionKeyboard(window: BrowserWindow, pms: KeyboardPms | null, question: AskedQuestion): boolean {
  const { take, why } = judge(pms);
  if (!take) {
    tell(`keyboard left where it is (${why})`);
    return false;
  }
  const held = focusOverlay(window);
  tell(`keyboard ${held ? "taken" : "refused"} (${why})`);
  if (!held) void climbToForeground(window, pms, question);
  return held;
}

/** Windows may refuse the foreground at the first try; the engine's ladder tries harder, without pressing any key. */
async function climbToForeground(window: BrowserWindow, pms: KeyboardPms | null, question: AskedQuestion) {
  const wanted = () => !window.isDestroyed() && question.stillAsked() && !overlay.answerTyping;
  const mayGoOn = () => wanted() && judge(pms).take;
  const { ok, method } = await forceForegroundOwnWindow(nativeHandleString(window), mayGoOn, { noKeys: true });
  if (method) noteSelfRefocus();
  const taken = ok && wanted();
  tell(`foreground ladder ${taken ? "took the keyboard" : "refused"} (method=${method ?? "none"})`);
  if (!taken) return;
  window.webContents.focus();
  keepOverlayAboveTaskbar("focus");
  question.taken();
}

function judge(pms: KeyboardPms | null): { take: boolean; why: string } {
  return mayTakeDecisionKeyboard({
    personActed: personActedSinceRunEnd(),
    lastInputAgeMs: desktop().lastInputAge()?.ms ?? null,
    foreground: desktop().findWindow(desktop().getForegroundWindow()),
    ownPid: process.pid,
    pms,
  });
}

function focusOverlay(window: BrowserWindow): boolean {
  lendKeyboard(window);
  window.focus();
  window.webContents.focus();
  noteSelfRefocus();
  keepOverlayAboveTaskbar("focus");
  return holdsForeground(window);
}

function holdsForeground(window: BrowserWindow): boolean {
  return desktop().getForegroundWindow() === nativeHandleString(window);
}

function tell(what: string): void {
  recordPostRunLine(`[overlay] decision field: ${what}`);
}
