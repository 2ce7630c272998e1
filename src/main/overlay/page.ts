import type { BrowserWindow } from "electron";
import type { EventChannel } from "../../shared/channels/channel.ts";
import { sendTo } from "../webApp/broadcast.ts";

/** What the overlay shows now. Its page gets all of it once it has loaded, also in a window that replaces another. */
const shown = new Map<EventChannel, unknown>();

export function showOnPage<P>(window: BrowserWindow, channel: EventChannel<string, P>, payload: NoInfer<P>): void {
  shown.set(channel, payload);
  if (!window.webContents.isLoadingMainFrame()) sendTo(window, channel, payload);
}

export function fillPageOnceLoaded(window: BrowserWindow): void {
  window.webContents.on("did-stop-loading", () => {
    for (const [channel, payload] of shown) sendTo(window, channel, payload);
  });
}

export function forgetPage(): void {
  shown.clear();
}
