/*
 * Puts the overlay on screen, then brings its mouse handling, capture protection and place in the
 * stack up to date, and tells its page last.
 */
import type { BrowserWindow } from "electron";
import { IPC } from "../../../shared/channels/index.ts";
import { sendWhenLoaded } from "../../webApp/broadcast.ts";
import { overlayWantsProtection } from "../shield/shieldState.ts";
import { keepOutOfCaptures } from "./captures.ts";
import { armClickThrough } from "./clickThrough.ts";
import { guardPlace, keepOverlayAboveTaskbar, liftAgentPointer } from "./stacking/aboveTaskbar.ts";

/** "inactive" leaves the keyboard with whoever has it. */
export function showOverlayWindow(window: BrowserWindow, how: "show" | "inactive"): void {
  if (how === "show") window.show();
  else window.showInactive();
  armClickThrough(window);
  // Has to follow the show: the check of the capture flag returns early for a window that isn't
  // visible.
  if (overlayWantsProtection()) keepOutOfCaptures(window);
  keepOverlayAboveTaskbar("show");
  liftAgentPointer();
  guardPlace();
  sendWhenLoaded(window, IPC.EVENT_OVERLAY_SHOWN, undefined);
}
