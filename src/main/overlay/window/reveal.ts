import type { BrowserWindow, WebContents } from "electron";
import { log } from "../../base/log.ts";
import { liveOverlayWindow } from "../current.ts";
import { isCaptureShieldHeld, shield } from "../shield/shieldState.ts";
import { showOverlayWindow } from "./show.ts";

const OVERLAY_REVEAL_FALLBACK_MS = 5000;

let pending: { window: BrowserWindow; openedAtMs: number; timer: NodeJS.Timeout } | null = null;

/** A new window is shown once its page has painted, so that nobody sees an empty frame. */
export function armReveal(window: BrowserWindow): void {
  clearTimeout(pending?.timer);
  const timer = setTimeout(() => reveal("fallback"), OVERLAY_REVEAL_FALLBACK_MS);
  pending = { window, openedAtMs: Date.now(), timer };
}

export function overlayRevealPending(): boolean {
  return pending !== null;
}

/** The page has painted its first state. */
export function noteOverlayPainted(sender: WebContents): void {
  if (liveOverlayWindow()?.webContents === sender) reveal("painted");
}

export function dropReveal(window: BrowserWindow): void {
  if (pending?.window !== window) return;
  clearTimeout(pending.timer);
  pending = null;
}

function reveal(why: "painted" | "fallback"): void {
  if (!pending) return;
  const { window, openedAtMs } = pending;
  dropReveal(window);
  if (liveOverlayWindow() !== window) return;
  // The shield shows it when it lets go.
  if (isCaptureShieldHeld()) shield.overlayHiddenByShield = true;
  else if (!window.isVisible()) showOverlayWindow(window, "inactive");
  log("overlay", `on screen ${Date.now() - openedAtMs} ms after it opened (${why})`);
}
