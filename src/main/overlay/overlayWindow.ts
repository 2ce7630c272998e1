import type { BrowserWindow } from "electron";
import { desktop } from "../platform/desktop.ts";
import { nativeHandleString } from "../platform/ownWindow.ts";
import { whenPageCrashes } from "../webApp/crashedPage.ts";
import { openOwnPage } from "../webApp/programWindow.ts";
import { cancelAutomationByUser } from "./activity/cancelAutomation.ts";
import { forgetOverlayWindow, liveOverlayWindow, overlay, overlayHoldsScreen } from "./current.ts";
import { forgetBackdrops, syncBackdrop } from "./glass/backdrops.ts";
import { armGlassSeed, finishGlassSeed } from "./glass/seed.ts";
import { fillPageOnceLoaded, forgetPage } from "./page.ts";
import { hideCursorRing } from "./pointer/agentPointer.ts";
import { forgetProgress } from "./progress.ts";
import { applyCaptureShield } from "./shield/captureShield.ts";
import { shield } from "./shield/shieldState.ts";
import { isRunOnCallCard } from "./side/strip.ts";
import { flushHudMotionFallback, noteOverlayConsoleLine } from "./trace/consoleLines.ts";
import { dropPendingHudLines } from "./trace/hudTrace.ts";
import { presses } from "./waits/presses.ts";
import { chromeBounds, setWindowBounds } from "./window/bounds.ts";
import { endOverlayDrag, forgetOverlayGrow } from "./window/cardMoves.ts";
import { takeKeyboardBack } from "./window/keyboard.ts";
import { OVER_SCREEN } from "./window/overScreen.ts";
import { armReveal, dropReveal, overlayRevealPending } from "./window/reveal.ts";
import { showOverlayWindow } from "./window/show.ts";
import { liftAgentPointer, OVERLAY_TOP_LEVEL, stopGuardingPlace } from "./window/stacking/aboveTaskbar.ts";

/** The window as its owners hold it: another takes its place when its page crashes. */
export interface SharedWindow {
  window: BrowserWindow;
}

let shared: SharedWindow | null = null;

/** Gives the next owner the open window, fitted to the current chrome, or a new one. */
export function takeOverlayWindow(showsRun: boolean): SharedWindow {
  const wantsSeed = showsRun && overlay.chrome === "agent";
  forgetOverlayGrow();
  if (shared && liveOverlayWindow()) {
    if (!wantsSeed) finishGlassSeed("no-run");
    takeOver(shared.window);
  } else {
    shared = { window: createWindow() };
    if (wantsSeed) armGlassSeed(shared.window);
  }
  return shared;
}

function takeOver(window: BrowserWindow): void {
  takeKeyboardBack(window);
  setWindowBounds(window, chromeBounds(overlay.chrome));
  if (!overlayRevealPending() && !shield.overlayHiddenByShield) showOverlayWindow(window, "show");
  applyCaptureShield();
}

function createWindow(): BrowserWindow {
  const bounds = chromeBounds(overlay.chrome);
  const window = openOwnPage("overlay", "overlay", {
    ...OVER_SCREEN,
    ...bounds,
    title: "Corvane — Automation in progress",
    // Its page paints before it is shown.
    webPreferences: { backgroundThrottling: false },
  });
  shield.overlayHiddenByShield = false;
  applyCaptureShield();
  window.setAlwaysOnTop(true, OVERLAY_TOP_LEVEL);
  liftAgentPointer();
  // Creation may have cut a window as large as the display down to the work area.
  if (overlay.chrome === "agent") setWindowBounds(window, bounds);
  const page = window.webContents;
  window.on("page-title-updated", (event) => event.preventDefault());
  page.on("console-message", ({ message }) => noteOverlayConsoleLine(window, message));
  page.on("unresponsive", () => page.forcefullyCrashRenderer());
  whenPageCrashes(window, "overlay", (again) => replaceCrashed(window, again));
  fillPageOnceLoaded(window);
  desktop().disableTransitions(nativeHandleString(window));
  armReveal(window);
  // A question lends it the keyboard, and with that Alt+F4. No engine works on unannounced.
  window.on("close", () => overlayHoldsScreen() && cancelAutomationByUser(true));
  window.once("closed", () => forgetClosed(window));
  return window;
}

/**
 * Without its page the window would lie unseen over the screen, and might keep every click to itself. A page that is
 * loaded anew in the same window never hears of the pointer on Windows, so a new window takes its place, once. After
 * that the run is stopped, since no engine may work the screen unannounced; the next owner gets another window.
 */
function replaceCrashed(window: BrowserWindow, again: boolean): void {
  if (shared && !again) {
    letGoOfPerson();
    shared.window = createWindow();
    syncBackdrop(shared.window);
  } else if (overlayHoldsScreen()) {
    cancelAutomationByUser(true);
  }
  window.destroy();
}

/** A page that is gone can't tell any more that the pointer has left it, or that nobody types or drags. */
function letGoOfPerson(): void {
  overlay.pointerOverControls = false;
  overlay.answerTyping = false;
  endOverlayDrag();
  forgetOverlayGrow();
}

/** A newer window may already have taken the place of the one that was closed. */
function forgetClosed(window: BrowserWindow): void {
  dropReveal(window);
  flushHudMotionFallback();
  if (liveOverlayWindow()) return;
  stopGuardingPlace();
  dropPendingHudLines();
  forgetOverlayWindow();
  forgetProgress();
  forgetBackdrops();
  if (!isRunOnCallCard()) hideCursorRing();
  forgetPage();
  // Nobody can press anything on it any more.
  presses.emit("dismiss", true);
  presses.emit("closed");
}
