import type { BrowserWindow } from "electron";
import type { EventChannel } from "../../shared/channels/channel.ts";
import { sendTo } from "../webApp/broadcast.ts";
import { whenPageCrashes } from "../webApp/crashedPage.ts";
import { showOwnPage } from "../webApp/programWindow.ts";
import { overlay } from "./current.ts";
import { endOverlayDrag } from "./window/cardMoves.ts";
import { setOverlayMouseInteractive } from "./window/clickThrough.ts";
import { armReveal } from "./window/reveal.ts";

/** What the overlay's page shows now. A page that is still loading, or is loaded anew, gets it when it is there. */
const shown = new Map<EventChannel, unknown>();

export function showOnPage<P>(window: BrowserWindow, channel: EventChannel<string, P>, payload: NoInfer<P>): void {
  shown.set(channel, payload);
  const page = window.webContents;
  if (!page.isLoadingMainFrame() && !page.isCrashed()) sendTo(window, channel, payload);
}

/** A window whose page hangs or has crashed would lie over the screen unseen, and could keep every click to itself. */
export function keepPageAlive(window: BrowserWindow): void {
  shown.clear();
  const page = window.webContents;
  page.on("did-stop-loading", () => {
    for (const [channel, payload] of shown) sendTo(window, channel, payload);
  });
  page.on("unresponsive", () => page.forcefullyCrashRenderer());
  whenPageCrashes(window, "overlay", (again) => {
    // The next owner gets a new window; Esc stops the run also without one.
    if (again) return window.destroy();
    letGoOfPerson();
    window.hide();
    armReveal(window);
    showOwnPage(window, "overlay");
  });
}

/** The page can't tell any more that the pointer has left it, or that nobody types or drags. */
function letGoOfPerson(): void {
  setOverlayMouseInteractive(false);
  overlay.answerTyping = false;
  endOverlayDrag();
}
