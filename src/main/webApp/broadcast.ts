import type { BrowserWindow } from "electron";
import type { EventChannel } from "../../shared/channels/channel.ts";
import { liveWindows } from "./windows.ts";

type Payload<C> = C extends EventChannel<string, infer P> ? P : never;

/**
 * Sends an event to every live window. A window that is still loading gets it once its page is there; an ephemeral
 * event passes it by.
 */
export function broadcast<C extends EventChannel>(channel: C, payload: Payload<C>, options?: { ephemeral?: boolean }) {
  for (const window of liveWindows()) {
    if (!window.webContents.isLoading()) sendTo(window, channel, payload);
    else if (!options?.ephemeral) window.webContents.once("did-finish-load", () => sendTo(window, channel, payload));
  }
}

/** Sends an event to one window, if it is still there. */
export function sendTo<C extends EventChannel>(window: BrowserWindow | null, channel: C, payload: Payload<C>): void {
  if (window && !window.isDestroyed()) window.webContents.send(channel.name, payload);
}
