// Streams the recording to the speech service as it is made. Nothing that goes wrong here touches the recording.
import type { NarrationCaption, NarrationPage } from "../../shared/narration.ts";

const CAPTION_MAX_CHARS = 400;
const CAPTIONS_QUEUED = 64;

let socket: WebSocket | null = null;
let captions: NarrationCaption[] = [];
let failed = false;

/** The service needs the stream from its first byte, so what `recorded` holds by then goes first. */
export function openLive(address: string, protocols: string[], recorded: Blob[]): boolean {
  if (socket) return false;
  try {
    const opened = new WebSocket(address, protocols);
    const fail = () => {
      if (socket === opened) failed = true;
    };
    opened.binaryType = "arraybuffer";
    opened.addEventListener("open", () => recorded.forEach(sendLive));
    opened.addEventListener("message", ({ data }) => queueCaption(data));
    opened.addEventListener("error", fail);
    opened.addEventListener("close", fail);
    socket = opened;
  } catch {
    failed = true;
  }
  return socket !== null;
}

export function sendLive(data: Blob | string): void {
  if (socket?.readyState === WebSocket.OPEN) socket.send(data);
}

export function closeLive(): void {
  sendLive(JSON.stringify({ type: "CloseStream" }));
  socket?.close();
  socket = null;
}

export function drain(): ReturnType<NarrationPage["drain"]> {
  const drained = { captions, failed };
  captions = [];
  failed = false;
  return drained;
}

function queueCaption(message: string): void {
  try {
    const { type, channel, is_final, start } = JSON.parse(message);
    const text = type === "Results" && channel.alternatives[0].transcript.trim().slice(0, CAPTION_MAX_CHARS);
    if (!text) return;
    const startMs = Number.isFinite(start) && { startMs: Math.round(start * 1000) };
    captions = [...captions, { text, isFinal: is_final === true, ...startMs }].slice(-CAPTIONS_QUEUED);
  } catch {
    // It was no caption.
  }
}
