import type { BrowserWindow } from "electron";
import type { OverlayChrome, OverlayStep } from "../../shared/overlayState.ts";
import { getSettings } from "../base/settings.ts";
import { desktop } from "../platform/desktop.ts";
import { nativeHandle } from "../platform/ownWindow.ts";
import { openOwnPage } from "../webApp/programWindow.ts";
import { forgetOverlayWindow, liveOverlayWindow, nextOverlayGeneration, overlay } from "./current.ts";
import { createOwnerHandle, type OverlayHandle } from "./ownerHandle.ts";
import { keepPageAlive } from "./page.ts";
import { forgetProgress } from "./progress.ts";
import { flushHudMotionFallback, noteOverlayConsoleLine } from "./trace/consoleLines.ts";
import { dropPendingHudLines } from "./trace/hudTrace.ts";
import { OVERLAY_TOP_LEVEL, stopGuardingPlace } from "./window/aboveTaskbar.ts";
import { chromeBounds, setWindowBounds } from "./window/bounds.ts";
import { forgetOverlayGrow } from "./window/cardMoves.ts";
import { takeKeyboardBack } from "./window/keyboard.ts";
import { armReveal, dropReveal, overlayRevealPending } from "./window/reveal.ts";
import { showOverlayWindow } from "./window/show.ts";

export interface OverlayOpenOptions {
  /** False for whoever shows no run at work: the overlay is then a card, without a progress line. */
  cursorRing?: boolean;
  /** The frame around the display all the same, unless the settings ask for the card. */
  agentChrome?: boolean;
  /** The frame around the display whatever the settings ask for. */
  forceAgentChrome?: boolean;
}

/**
 * Opens the overlay, or takes it over from whoever has it: the waits of the earlier owner end, and what it paints counts
 * no more.
 */
export function openAutomationOverlay(firstStep?: OverlayStep, options: OverlayOpenOptions = {}): OverlayHandle {
  const { cursorRing = true } = options;
  nextOverlayGeneration();
  forgetOverlayGrow();
  overlay.chrome = chooseChrome(cursorRing, options);
  const open = liveOverlayWindow();
  if (open) takeOver(open);
  const handle = createOwnerHandle(open ?? createWindow(), { progressLine: cursorRing });
  handle.setState({ kind: "running", steps: firstStep ? [firstStep] : [] });
  return handle;
}

/** Leaves a failure on screen until it is answered or somebody else needs the overlay. */
export function parkFailurePane(handle: OverlayHandle): void {
  handle.endRun();
  void handle.waitForUserResponse().then(handle.destroyIfOwner);
}

function chooseChrome(cursorRing: boolean, { agentChrome, forceAgentChrome }: OverlayOpenOptions): OverlayChrome {
  if (forceAgentChrome) return "agent";
  const enabled = getSettings().appearance?.agentOverlay !== "card";
  return enabled && (cursorRing || agentChrome) ? "agent" : "card";
}

function takeOver(window: BrowserWindow): void {
  takeKeyboardBack(window);
  setWindowBounds(window, chromeBounds(overlay.chrome));
  if (!overlayRevealPending()) showOverlayWindow(window, "show");
}

function createWindow(): BrowserWindow {
  forgetOverlayWindow();
  const bounds = chromeBounds(overlay.chrome);
  const window = openOwnPage("overlay", "overlay", {
    ...bounds,
    title: "Corvane — Automation in progress",
    show: false,
    frame: false,
    transparent: true,
    backgroundColor: "#00000000",
    alwaysOnTop: true,
    skipTaskbar: true,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    focusable: false,
    webPreferences: { backgroundThrottling: false },
  });
  window.setContentProtection(true);
  window.setAlwaysOnTop(true, OVERLAY_TOP_LEVEL);
  // Creation may have cut a window as large as the display down to the work area.
  if (overlay.chrome === "agent") setWindowBounds(window, bounds);
  keepPageAlive(window);
  window.on("page-title-updated", (event) => event.preventDefault());
  window.webContents.on("console-message", ({ message }) => noteOverlayConsoleLine(window, message));
  desktop().disableTransitions(nativeHandle(window));
  armReveal(window);
  window.once("closed", () => forgetClosed(window));
  return window;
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
}
