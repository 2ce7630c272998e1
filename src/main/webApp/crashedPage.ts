import type { BrowserWindow, WebContents } from "electron";
import { log } from "../base/log.ts";

const CRASHED_AGAIN_MS = 60_000;

/** By the tag under which they are told. */
const crashedAt = new Map<string, number>();

/**
 * Without its process a page is an empty window. Asks for it to be brought back, and tells when that has just been tried:
 * a page that ends its process every time must not do so for ever.
 */
export function whenPageCrashes(window: BrowserWindow, logTag: string, revive: (again: boolean) => void): void {
  window.webContents.on("render-process-gone", (_event, { reason }) => {
    if (reason === "clean-exit") return;
    log(logTag, `the page's process is gone: ${reason}`);
    const now = performance.now();
    const again = now - (crashedAt.get(logTag) ?? Number.NEGATIVE_INFINITY) < CRASHED_AGAIN_MS;
    crashedAt.set(logTag, now);
    // The shell is still clearing the old process away.
    setImmediate(() => {
      if (!window.isDestroyed()) revive(again);
    });
  });
}

/** Tells whenever what a page has said holds no more: it is closed, has crashed, or shows another document. */
export function whenDocumentGoes(page: WebContents, gone: () => void): () => void {
  page.on("destroyed", gone).on("render-process-gone", gone).on("did-navigate", gone);
  return () => page.off("destroyed", gone).off("render-process-gone", gone).off("did-navigate", gone);
}
