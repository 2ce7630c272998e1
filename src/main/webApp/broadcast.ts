import type { BrowserWindow } from "electron";
import type { EventChannel } from "../../shared/channels/channel.ts";
import { isThere, whenThere } from "./pageLoad.ts";
import { liveWindows } from "./windows.ts";

/**
 * Sends an event to every live window. A window whose page is loading, or has crashed, gets it once a page is there; an
 * ephemeral event passes it by.
 */
export function broadcast<P>(
  channel: EventChannel<string, P>,
  payload: NoInfer<P>,
  options?: { ephemeral?: boolean },
): void {
  for (const window of liveWindows()) {
    if (!options?.ephemeral || isThere(window.webContents)) sendWhenLoaded(window, channel, payload);
  }
}

/** Sends an event to one window, at once or when its page is there. */
export function sendWhenLoaded<P>(window: BrowserWindow, channel: EventChannel<string, P>, payload: NoInfer<P>): void {
  if (!window.isDestroyed()) whenThere(window.webContents, () => sendTo(window, channel, payload));
}

/** Sends an event to one window, if it is still there. */
export function sendTo<P>(window: BrowserWindow | null, channel: EventChannel<string, P>, payload: NoInfer<P>): void {
  if (window && !window.isDestroyed()) window.webContents.send(channel.name, payload);
}
