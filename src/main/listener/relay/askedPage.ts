import type { WebContents } from "electron";
import type { EventChannel } from "../../../shared/channels/channel.ts";
import { isWebAppUrl } from "../../webApp/origin.ts";
import { getMainAppWindow } from "../../webApp/windows.ts";

/** The one page that the listener speaks to: the main window's, while that shows the web app. */
export function askablePage(): WebContents | null {
  const page = getMainAppWindow()?.webContents;
  return page && !page.isDestroyed() && isWebAppUrl(page.getURL()) ? page : null;
}

/** Whether it went out. */
export function tellPage<P>(page: WebContents | null, channel: EventChannel<string, P>, payload: NoInfer<P>): boolean {
  if (!page || page.isDestroyed()) return false;
  try {
    page.send(channel.name, payload);
    return true;
  } catch {
    return false;
  }
}
