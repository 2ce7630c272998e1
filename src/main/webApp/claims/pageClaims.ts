import type { WebContents } from "electron";
import { whenDocumentGoes } from "../crashedPage.ts";
import { dropBusyClaim, isPageBusy } from "./busyClaims.ts";
import { dropRecordingClaim, isRendererRecording, isSenderRecording, STALE_MS } from "./recordingClaims.ts";

const watched = new WeakSet<WebContents>();

let recheck: NodeJS.Timeout | undefined;

/** Whether a page records or does work that must not be cut short. */
export function isRendererBusy(now = Date.now()): boolean {
  return isRendererRecording(now) || isPageBusy(now);
}

/** Under which key a page's claims stand. They end with the page, its process, or the document it shows. */
export function trackRecordingSender(page: WebContents): number {
  const { id } = page;
  if (!watched.has(page)) {
    watched.add(page);
    whenDocumentGoes(page, () => releaseRendererRecording(id));
  }
  return id;
}

/** Both claims of a page end at once. */
function releaseRendererRecording(page: number): void {
  dropRecordingClaim(page);
  dropBusyClaim(page);
}

/** Lets the main window's page run at full speed in the background while it records. */
export function syncRecordingThrottle(page: WebContents): void {
  clearTimeout(recheck);
  if (page.isDestroyed()) return;
  const recording = isSenderRecording(page.id);
  page.setBackgroundThrottling(!recording);
  // A page that has stopped without a word is found out when its claim is stale.
  if (recording) recheck = setTimeout(syncRecordingThrottle, STALE_MS + 1000, page).unref();
}
