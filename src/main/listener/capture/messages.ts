// What the capture page sends, checked and put into the program's own terms.
import { ROOM_LISTENER_MAX_CHUNK_SAMPLES } from "../../../shared/roomCapture.ts";

export interface RoomCaptureStarted {
  /** 0 when the page didn't say. */
  sampleRate: number;
  device?: string;
}

export interface RoomCaptureError {
  code: string;
  /** For the person. */
  detail: string;
}

export const ACCESS_DENIED_DETAIL = "Mic access is turned off in Windows privacy settings";

/** The names in capitals are the browser's, with their older forms. */
const FAILURES = [
  {
    names: ["NotAllowedError", "PermissionDeniedError", "SecurityError"],
    code: "access_denied",
    detail: ACCESS_DENIED_DETAIL,
  },
  {
    names: ["NotFoundError", "DevicesNotFoundError", "OverconstrainedError", "ConstraintNotSatisfiedError"],
    code: "no_microphone",
    detail: "No mic found",
  },
  {
    names: ["NotReadableError", "TrackStartError", "AbortError"],
    code: "device_busy",
    detail: "The mic could not be opened",
  },
  { names: ["ended"], code: "device_lost", detail: "The mic was disconnected" },
  { names: ["load_failed", "load_timeout", "crashed"], code: "load_failed", detail: "The listener could not start" },
  { names: ["no_window"], code: "no_window", detail: "The Tarnel window is closed" },
];

export function describeCaptureError(name: string): RoomCaptureError {
  const known = FAILURES.find(({ names }) => names.includes(name));
  return { code: known?.code ?? "unknown", detail: known?.detail ?? "The mic could not be started" };
}

/** The samples of a chunk, in whichever form they crossed; null for what can't be sound. */
export function toFloat32(payload: unknown): Float32Array | null {
  const samples = floatsOf(payload);
  if (!samples || samples.length === 0 || samples.length > ROOM_LISTENER_MAX_CHUNK_SAMPLES) return null;
  return samples.every(Number.isFinite) ? samples : null;
}

function floatsOf(payload: unknown): Float32Array | null {
  if (payload instanceof Float32Array) return payload;
  if (Array.isArray(payload))
    return payload.every((each) => typeof each === "number") ? new Float32Array(payload) : null;
  const view = payload instanceof ArrayBuffer ? new Uint8Array(payload) : payload;
  if (!ArrayBuffer.isView(view) || view.byteLength % 4 !== 0) return null;
  return new Float32Array(view.buffer.slice(view.byteOffset, view.byteOffset + view.byteLength));
}

/** Fit for one line of the log, which would mask whatever stands in quotes. */
export function cleanDeviceLabel(raw: unknown): string | undefined {
  if (typeof raw !== "string") return undefined;
  const plain = raw.replace(/[^ -\uffff]|["'`]/g, "").replace(/\s+/g, " ");
  return plain.trim().slice(0, 80).trim() || undefined;
}
