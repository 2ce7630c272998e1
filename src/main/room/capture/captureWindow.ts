// The hidden window whose page holds the microphone. It lives only while the room is listened to.
import { app, type BrowserWindow } from "electron";
import { ROOM_LISTENER_CHUNK_CHANNEL, ROOM_LISTENER_STATUS_CHANNEL } from "../../../shared/roomCapture.ts";
import { openWindow } from "../../webApp/programWindow.ts";
import { liveWindows } from "../../webApp/windows.ts";
import {
  cleanDeviceLabel,
  describeCaptureError,
  type RoomCaptureError,
  type RoomCaptureStarted,
  toFloat32,
} from "./messages.ts";
import { CAPTURE_PAGE_URL, installRoomListenerPermissions, ROOM_LISTENER_PARTITION } from "./permissions.ts";

const ROOM_LISTENER_WINDOW_TITLE = "Corvane — Room listener";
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
    const window = createHiddenWindow();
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

function createHiddenWindow(): BrowserWindow {
  installRoomListenerPermissions();
  const window = openWindow(
    "room-listener",
    {
      title: ROOM_LISTENER_WINDOW_TITLE,
      show: false,
      width: 1,
      height: 1,
      skipTaskbar: true,
      focusable: false,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      webPreferences: {
        partition: ROOM_LISTENER_PARTITION,
        backgroundThrottling: false,
        autoplayPolicy: "no-user-gesture-required",
        spellcheck: false,
      },
    },
    "roomListener",
  );
  const page = window.webContents;
  window.on("page-title-updated", (event) => event.preventDefault());
  page.setAudioMuted(true);
  page.setWindowOpenHandler(() => ({ action: "deny" }));
  page.on("will-navigate", (event) => event.preventDefault());
  return window;
}

/** As the only window, a hidden one would keep an unseen program running, with the microphone open. Answers how to stop. */
function whenLeftAlone(alone: () => void): () => void {
  const check = () => setImmediate(() => liveWindows().length === 0 && alone());
  const onCreated = (_: unknown, window: BrowserWindow) => window.on("closed", check);
  for (const window of liveWindows()) window.on("closed", check);
  app.on("browser-window-created", onCreated);
  return () => {
    app.off("browser-window-created", onCreated);
    for (const window of liveWindows()) window.off("closed", check);
  };
}
