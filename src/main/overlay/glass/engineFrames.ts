// The engine's own screenshots, which the page lays under the glass while a run goes on. They show patients, so they lie
// in a private folder that goes with the run.
import { mkdirSync, mkdtempSync, readdirSync, rmdirSync, statSync } from "node:fs";
import { readFile, realpath, stat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import type { BrowserWindow } from "electron";
import { IPC } from "../../../shared/channels/index.ts";
import { type Rect, rectCovers } from "../../../shared/chrome/chromeGeometry.ts";
import { chartsTempDir, discardFolders } from "../../base/files/folders.ts";
import { log, messageOf } from "../../base/log.ts";
import type { BackdropEvent } from "../../engine/output/watchLines.ts";
import { sendTo, sendWhenLoaded } from "../../webApp/broadcast.ts";
import { liveOverlayWindow, overlayIsAgentChrome } from "../current.ts";
import { physicalBounds } from "../window/bounds.ts";
import { isJpeg, jpegDataUrl, jpegLooksBlank, noteBlankBackdrop, overlayLocalRect } from "./pictures.ts";

const LIVE_BACKDROP_NAME = /^backdrop-\d+\.jpe?g$/i;
const LIVE_BACKDROP_MAX_BYTES = 4 * 1024 * 1024;
const LIVE_BACKDROP_FRESH_MS = 5000;
const LEFTOVER_MS = 3_600_000;

/** The frames of one run. */
export interface FrameLane {
  readonly backdropDir: string;
  /** The engine's number of the last frame that was taken. Every run counts from its own start. */
  lastSeq: number;
  isOpen(): boolean;
}

let latest: { dataUrl: string; phys: Rect; atMs: number } | null = null;
/** The page drops a frame that is older than the one it shows, whichever run that came from. */
let framesSent = 0;
let pageHoldsFrame = false;

/** Null when there is no room for frames: the run goes on without them. */
export function makeFramesFolder(): string | null {
  try {
    const parent = join(chartsTempDir(), "backdrop");
    mkdirSync(parent, { recursive: true, mode: 0o700 });
    const earlier = readdirSync(parent).map((name) => join(parent, name));
    discardFolders(...earlier.filter((folder) => Date.now() - statSync(folder).mtimeMs > LEFTOVER_MS));
    return mkdtempSync(join(parent, "run-"));
  } catch (error) {
    log("hud", `no folder for frames: ${messageOf(error)}`);
    return null;
  }
}

export function discardFramesFolder(folder: string): void {
  discardFolders(folder);
  try {
    rmdirSync(dirname(folder));
  } catch {
    // Another run's frames lie there.
  }
}

/** A bad picture costs that picture, never the run. */
export async function handleAgentBackdropEvent(lane: FrameLane, event: BackdropEvent): Promise<void> {
  const isNewest = () => lane.isOpen() && event.seq > lane.lastSeq;
  const jpeg = isNewest() && (await readFrame(lane.backdropDir, event.path).catch(() => null));
  if (!jpeg || !isNewest()) return;
  if (jpegLooksBlank(jpeg)) return noteBlankBackdrop("agent");
  lane.lastSeq = event.seq;
  const phys = { x: event.x, y: event.y, width: event.w, height: event.h };
  latest = { dataUrl: jpegDataUrl(jpeg), phys, atMs: Date.now() };

  const window = liveOverlayWindow();
  const rect = window && overlayLocalRect(window, phys);
  if (!rect || !overlayIsAgentChrome() || window.webContents.isLoadingMainFrame()) return;
  notePageHoldsFrame();
  framesSent += 1;
  sendTo(window, IPC.EVENT_AUTOMATION_LIVE_BACKDROP, { dataUrl: latest.dataUrl, rect, seq: framesSent });
}

/** What the engine saw last, in physical pixels. */
export function latestEngineFrameRect(): Rect | null {
  return latest?.phys ?? null;
}

/** The engine's last frame, when it is as good as a new picture of the whole window. */
export function liveBackdropCoveringWindow(window: BrowserWindow): { dataUrl: string; rect: Rect } | null {
  if (!latest || Date.now() - latest.atMs > LIVE_BACKDROP_FRESH_MS) return null;
  const rect = rectCovers(latest.phys, physicalBounds(window)) && overlayLocalRect(window, latest.phys);
  return rect ? { dataUrl: latest.dataUrl, rect } : null;
}

export function notePageHoldsFrame(): void {
  pageHoldsFrame = true;
}

export function forgetEngineFrame(): void {
  latest = null;
}

/** What an earlier owner's engine saw is not shown to the next. */
export function dropPageFrame(): void {
  const window = liveOverlayWindow();
  if (window && pageHoldsFrame) sendWhenLoaded(window, IPC.EVENT_AUTOMATION_LIVE_BACKDROP, null);
  pageHoldsFrame = false;
}

/** The engine names the file, so it must really lie in the run's folder: a link there may point anywhere. */
async function readFrame(folder: string, path: string): Promise<Buffer | null> {
  if (!LIVE_BACKDROP_NAME.test(basename(path))) return null;
  const [file, realFolder] = await Promise.all([realpath(path), realpath(folder)]);
  if (relative(realFolder, dirname(file)) !== "") return null;
  const status = await stat(file);
  if (!status.isFile() || status.size > LIVE_BACKDROP_MAX_BYTES) return null;
  const jpeg = await readFile(file);
  return isJpeg(jpeg) && jpeg.length <= LIVE_BACKDROP_MAX_BYTES ? jpeg : null;
}
