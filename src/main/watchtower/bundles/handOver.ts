// The program uploads nothing itself: it hands a sealed bundle to the web app's page, a large one in pieces.
import { setImmediate as nextTurn } from "node:timers/promises";
import type { BrowserWindow } from "electron";
import { IPC } from "../../../shared/channels/index.ts";
import type { BundleReadyPayload } from "../../../shared/channels/upkeep/watchtower.ts";
import { sendWhenLoaded } from "../../webApp/broadcast.ts";
import { isWebAppUrl } from "../../webApp/origin.ts";
import { liveWindows } from "../../webApp/windows.ts";

export const BUNDLE_CHUNK_THRESHOLD_BYTES = 8 * 1024 * 1024;
export const BUNDLE_CHUNK_RAW_BYTES = 6 * 1024 * 1024;

type BundleLabel = Pick<BundleReadyPayload, "commandId" | "runId" | "fileName">;
export type EmitBundle = (payload: BundleReadyPayload) => void | Promise<void>;

/** Sends the pieces in their order, and lets other work run between them. Answers how many; rejects when one finds no taker. */
export async function handOverBundle(
  label: BundleLabel,
  bytes: Buffer,
  emit: EmitBundle = sendToUploadingPages,
): Promise<number> {
  let sent = 0;
  for (const payload of chunkBundlePayloads(label, bytes)) {
    // Encoding a piece and sending it take about equally long, so each gets a turn of its own.
    if (payload.chunkCount) await nextTurn();
    await emit(payload);
    sent += 1;
    if (payload.chunkCount) await nextTurn();
  }
  return sent;
}

/** Each piece is encoded only when it is asked for. */
export function* chunkBundlePayloads(label: BundleLabel, bytes: Buffer): Generator<BundleReadyPayload> {
  if (bytes.length <= BUNDLE_CHUNK_THRESHOLD_BYTES) {
    yield { ...label, dataB64: bytes.toString("base64") };
    return;
  }
  const chunkCount = Math.ceil(bytes.length / BUNDLE_CHUNK_RAW_BYTES);
  for (let chunkIndex = 0; chunkIndex < chunkCount; chunkIndex += 1) {
    const start = chunkIndex * BUNDLE_CHUNK_RAW_BYTES;
    const dataB64 = bytes.toString("base64", start, start + BUNDLE_CHUNK_RAW_BYTES);
    yield { ...label, dataB64, chunkIndex, chunkCount };
  }
}

/** Whether a page is open that can upload a bundle. */
export function hasWebRendererUploadTarget(): boolean {
  try {
    return uploadingWindows().length > 0;
  } catch {
    return false;
  }
}

/** Whether a page comes from the web at all. That alone earns it no bundle: only the web app's own page gets one. */
export function isWebRendererUrl(url: string): boolean {
  return /^https?:\/\//i.test(url);
}

/** Not a broadcast: the overlay shall not have to swallow megabytes. */
export function sendToUploadingPages(payload: BundleReadyPayload): void {
  const windows = uploadingWindows();
  if (windows.length === 0) throw new Error("no page of the web app is open any more");
  for (const window of windows) sendWhenLoaded(window, IPC.WATCHTOWER_BUNDLE_READY, payload);
}

function uploadingWindows(): BrowserWindow[] {
  return liveWindows().filter(({ webContents: page }) => !page.isCrashed() && isWebAppUrl(page.getURL()));
}
