// The live backdrop of the overlay's window: what the capture helper is to film, and where its pictures go.
import type { BrowserWindow } from "electron";
import { IPC } from "../../../../shared/channels/index.ts";
import { spawnCaptureHelperChild } from "../../../engine/process/captureHelper.ts";
import { nativeHandleString } from "../../../platform/ownWindow.ts";
import { sendTo } from "../../../webApp/broadcast.ts";
import { liveOverlayWindow, overlayIsAgentChrome } from "../../current.ts";
import { shieldedWindows } from "../../shield/shieldedWindows.ts";
import { noteHudBlankFrames, noteHudLiveSession } from "../../trace/hudDiagnostics.ts";
import { hudTrace } from "../../trace/hudTrace.ts";
import { physicalBounds } from "../../window/bounds.ts";
import { jpegDataUrl, jpegLooksBlank, overlayLocalRect } from "../pictures.ts";
import { type CaptureTarget, type LiveFrame, rectOfEdges, sameEdges } from "./helperProtocol.ts";
import { type LiveBackdropSession, type LiveBackdropSummary, startLiveBackdrop } from "./liveBackdrop.ts";
import { verifyLiveFrameAgainstScreen } from "./screenMatch.ts";

interface Entry {
  window: BrowserWindow;
  fps: number | undefined;
  /** Null while the window waits to be shown. */
  stream: LiveBackdropSession | null;
  start(): void;
}

let current: Entry | null = null;

/** Leaves alone a stream that already runs for this window at this rate. */
export function startHudLiveBackdrop(
  window: BrowserWindow,
  fps: number | undefined,
  onFallback: (reason: string) => void,
): void {
  if (current?.window === window && current.fps === fps) return;
  stopHudLiveBackdrop("superseded");
  const entry: Entry = {
    window,
    fps,
    stream: null,
    start() {
      entry.stream = startLiveBackdrop({
        fps,
        spawn: spawnCaptureHelperChild,
        target: () => (isOnScreen(window) ? targetOf(window) : null),
        deliver: (frame) => isOnScreen(window) && deliver(window, frame),
        isBlank: jpegLooksBlank,
        verify: (frame) => verifyLiveFrameAgainstScreen(window, frame),
        onEnd(summary) {
          if (current === entry) current = null;
          record(summary);
          if (summary.fallback) onFallback(summary.fallback);
        },
      });
    },
  };
  current = entry;
  if (window.isVisible()) entry.start();
  else window.once("show", entry.start);
}

export function stopHudLiveBackdrop(why: "superseded" | "closed" | "state" | "run" | "install"): void {
  const entry = current;
  current = null;
  entry?.window.off("show", entry.start);
  entry?.stream?.stop(why);
}

export function hudLiveDelivering(window: BrowserWindow): boolean {
  return current?.window === window && (current.stream?.sent ?? 0) > 0;
}

function isOnScreen(window: BrowserWindow): boolean {
  return liveOverlayWindow() === window && overlayIsAgentChrome();
}

/** The helper films the whole monitor that holds the rectangle. */
function targetOf(window: BrowserWindow): CaptureTarget {
  const { x, y, width, height } = physicalBounds(window);
  const [across, down] = [Math.round(x + width / 2), Math.round(y + height / 2)];
  const handles = shieldedWindows().map((shielded) => Number(nativeHandleString(shielded.window)));
  return {
    rect: [across - 1, down - 1, across + 1, down + 1],
    exclude: handles.filter((handle) => Number.isSafeInteger(handle) && handle > 0),
  };
}

function deliver(window: BrowserWindow, { jpeg, monitor, seq }: LiveFrame): boolean {
  const rect = sameEdges(monitor, physicalBounds(window)) ? undefined : overlayLocalRect(window, rectOfEdges(monitor));
  if (rect === null || window.webContents.isLoadingMainFrame()) return false;
  sendTo(window, IPC.EVENT_AUTOMATION_BACKDROP, { dataUrl: jpegDataUrl(jpeg), seq, ...(rect && { rect }) });
  return true;
}

function record(summary: LiveBackdropSummary): void {
  const { frames, sent, same, blank, verified, mismatch, meanMs, helperMs, fps, helloMs, ended, fallback } = summary;
  const counts = `frames=${frames} sent=${sent} same=${same} blank=${blank} verified=${verified} mismatch=${mismatch}`;
  const times = `mean-ms=${meanMs ?? "none"} helper-ms=${helperMs ?? "none"} fps=${fps} hello-ms=${helloMs ?? "none"}`;
  hudTrace("hud", `live-backdrop ${counts} ${times} ${fallback ? `fallback=${fallback}` : `ended=${ended}`}`);
  noteHudLiveSession(sent, fallback, mismatch);
  noteHudBlankFrames("live", blank);
}
