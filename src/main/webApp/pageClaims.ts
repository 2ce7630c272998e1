import type { WebContents } from "electron";
import { dropBusyClaim, isPageBusy } from "./busyClaims.ts";
import { dropRecordingClaim, isRendererRecording, isSenderRecording, STALE_MS } from "./recordingClaims.ts";

const watched = new WeakSet<WebContents>();

/** The main window's page while it records: it then runs at full speed in the background. */
let unthrottled: { page: WebContents; recheck: NodeJS.Timeout } | null = null;

/** Whether a page records or does work that must not be cut short. */
export function isRendererBusy(now = Date.now()): boolean {
  return isRendererRecording(now) || isPageBusy(now);
}

/** Under which key a page's claims stand. They end with the page, its process, or the document it shows. */
export function trackRecordingSender(page: WebContents): number {
  const { id } = page;
  if (!watched.has(page)) {
    watched.add(page);
    const release = () => {
      dropRecordingClaim(id);
      dropBusyClaim(id);
    };
    page.once("destroyed", release);
    page.on("render-process-gone", release);
    page.on("did-navigate", release);
  }
  return id;
}

/** After each recording request of the main window's page: full speed while it records, the usual pace otherwise. */
export function syncRecordingThrottle(page: WebContents): void {
  const held = unthrottled;
  if (held) clearTimeout(held.recheck);
  if (page.isDestroyed() || !isSenderRecording(page.id)) {
    if (held?.page === page) unthrottled = null;
    throttle(page, true);
    return;
  }
  if (held && held.page !== page) throttle(held.page, true);
  throttle(page, false);
  unthrottled = { page, recheck: setTimeout(syncRecordingThrottle, STALE_MS + 1000, page).unref() };
}

function throttle(page: WebContents, on: boolean): void {
  if (!page.isDestroyed()) page.setBackgroundThrottling(on);
}
