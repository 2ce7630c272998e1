// All that the room listener's hidden page can say to the program. It has no `corvaneTarnel`.
import { contextBridge, ipcRenderer } from "electron";
import {
  ROOM_LISTENER_CHUNK_CHANNEL,
  ROOM_LISTENER_MAX_CHUNK_SAMPLES,
  ROOM_LISTENER_STATUS_CHANNEL,
  type RoomCaptureStatus,
} from "../shared/roomCapture.ts";

const MAX_CHUNK_BYTES = ROOM_LISTENER_MAX_CHUNK_SAMPLES * Float32Array.BYTES_PER_ELEMENT;

const roomListener = {
  chunk(samples: Float32Array): void {
    if (!ArrayBuffer.isView(samples) || samples.byteLength === 0 || samples.byteLength > MAX_CHUNK_BYTES) return;
    ipcRenderer.send(ROOM_LISTENER_CHUNK_CHANNEL, samples);
  },
  status({ kind, sampleRate, name, device }: RoomCaptureStatus): void {
    if (kind !== "started" && kind !== "error" && kind !== "ended") return;
    ipcRenderer.send(ROOM_LISTENER_STATUS_CHANNEL, {
      kind,
      ...(typeof sampleRate === "number" && { sampleRate }),
      ...(typeof name === "string" && { name: name.slice(0, 64) }),
      ...(typeof device === "string" && { device: device.slice(0, 120) }),
    });
  },
};

export type RoomListenerApi = typeof roomListener;

contextBridge.exposeInMainWorld("roomListener", roomListener);
