// What the room listener's hidden page and the main process agree on. Its two channels run over the page's own message
// port, so they stand in no table and no other page reaches them.

export const ROOM_LISTENER_CHUNK_CHANNEL = "room-listener:chunk";
export const ROOM_LISTENER_STATUS_CHANNEL = "room-listener:status";

export const TARGET_SAMPLE_RATE = 16_000;
/** A tenth of a second. */
export const ROOM_LISTENER_CHUNK_SAMPLES = 1600;
export const ROOM_LISTENER_MAX_CHUNK_SAMPLES = 16_000;

/** What the page says of its microphone. */
export interface RoomCaptureStatus {
  kind: "started" | "error" | "ended";
  sampleRate?: number;
  /** Of the failure. */
  name?: string;
  device?: string;
}
