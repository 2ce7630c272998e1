// The hidden window whose page holds the microphone. It lives only while the room is listened to.
import { ROOM_LISTENER_CHUNK_CHANNEL, ROOM_LISTENER_STATUS_CHANNEL } from "../../../shared/roomCapture.ts";
import { type MicrophonePage, openMicrophoneWindow, whenLeftAlone } from "../../webApp/microphoneWindow.ts";
import { ownPageUrl } from "../../webApp/ownPages.ts";
import { liveWindows } from "../../webApp/windows.ts";
import {
  cleanDeviceLabel,
  describeCaptureError,
  type RoomCaptureError,
  type RoomCaptureStarted,
  toFloat32,
} from "./messages.ts";

export const ROOM_LISTENER_PARTITION = "corvane-room-listener";
export const CAPTURE_PAGE_URL = ownPageUrl("roomListener");
const CAPTURE_PAGE: MicrophonePage = {
  role: "room-listener",
  page: "roomListener",
  title: "Corvane — Room listener",
  partition: ROOM_LISTENER_PARTITION,
  pageApi: "roomListener",
};
const START_TIMEOUT_MS = 8000;

export interface RoomCaptureHandlers {
  onChunk(samples: Float32Array): void;
  onStarted(started: RoomCaptureStarted): void;
  /** Once at most, and the window is gone by then. */
  onError(error: RoomCaptureError): void;
}

/** Answers how to close it. No handler is called before that answer, and none after the closing. */
export function openCaptureWindow(handlers: RoomCaptureHandlers): () => void {
  const cleanUps: (() => void)[] = [];
  let closed = false;

  const close = () => {
    closed = true;
    for (const cleanUp of cleanUps.splice(0).reverse()) cleanUp();
  };
  const fail = (name: string) => {
    if (closed) return;
    close();
    handlers.onError(describeCaptureError(name));
  };

  const open = () => {
    const window = openMicrophoneWindow(CAPTURE_PAGE);
    const page = window.webContents;
    const startTimer = setTimeout(fail, START_TIMEOUT_MS, "load_timeout").unref();
    cleanUps.push(
      () => window.isDestroyed() || window.destroy(),
      () => clearTimeout(startTimer),
      whenLeftAlone(() => fail("no_window")),
    );
    window.on("closed", () => fail("crashed"));
    // Not from inside the event: the shell is still clearing the page's process away.
    page.on("render-process-gone", () => setImmediate(fail, "crashed"));
    page.ipc.on(ROOM_LISTENER_CHUNK_CHANNEL, ({ sender }, payload) => {
      const samples = !closed && sender === page && toFloat32(payload);
      if (samples) handlers.onChunk(samples);
    });
    page.ipc.on(ROOM_LISTENER_STATUS_CHANNEL, ({ sender }, status) => {
      if (closed || sender !== page) return;
      if (status?.kind === "error") fail(String(status.name));
      if (status?.kind === "ended") fail("ended");
      if (status?.kind !== "started") return;
      clearTimeout(startTimer);
      handlers.onStarted({ sampleRate: Number(status.sampleRate) || 0, device: cleanDeviceLabel(status.device) });
    });
    window.loadURL(CAPTURE_PAGE_URL).catch(() => fail("load_failed"));
  };

  try {
    if (liveWindows().length > 0) open();
    else queueMicrotask(() => fail("no_window"));
  } catch {
    queueMicrotask(() => fail("load_failed"));
  }
  return close;
}
