import { msSince } from "../../base/time/msSince.ts";
import { inSeconds, roomLog } from "../roomLog.ts";
import { openCaptureWindow } from "./captureWindow.ts";
import type { RoomCaptureError, RoomCaptureStarted } from "./messages.ts";

const RESTART_GAP_MS = 15_000;
const FIRST_CHUNK_GRACE_MS = 10_000;
const STALL_MS = 5000;
/** Evidence this old says nothing of the room as it is now. */
const STALE_AUDIO_MS = 2500;
const HEALTHY_CAPTURE_MS = 60_000;
/** After the first, second and third failure in a row; the longest after every later one. */
const RETRY_BACKOFF_MS = [60_000, 120_000, 300_000];
const LONGEST_BACKOFF_MS = 600_000;

const STALLED = { code: "stalled", detail: "The mic stopped sending sound" };

interface Listeners {
  onSound(samples: Float32Array): void;
  onClosed(why: string): void;
  onFailure(code: string): void;
  refreshStatus(): void;
}

/** The microphone over the day: whether it is open, whether sound still comes, and when to try again after a failure. */
export class Capture {
  /** The label of the microphone that was opened last. */
  device: string | null = null;

  readonly #listeners: Listeners;
  #open: { closeWindow(): void; startedAt: number; lastChunkAt: number | null } | null = null;
  #lastStopAt = Number.NEGATIVE_INFINITY;
  #failures = 0;
  #unavailable: { detail: string; restMs: number } | null = null;

  constructor(listeners: Listeners) {
    this.#listeners = listeners;
  }

  get isOpen(): boolean {
    return this.#open !== null;
  }

  /** Why it failed, until it has opened again. */
  get trouble(): string | null {
    return this.#unavailable?.detail ?? null;
  }

  mayStart(now: number): boolean {
    return msSince(this.#lastStopAt, now) >= (this.#unavailable?.restMs ?? RESTART_GAP_MS);
  }

  start(now: number): void {
    roomLog(`capture start (${this.#failures > 0 ? "retry after a failure" : "nothing blocks"})`);
    const closeWindow = openCaptureWindow({
      onChunk: (samples) => this.#takeChunk(samples),
      onStarted: (started) => this.#opened(started),
      onError: (error) => this.#fail(error, "capture failed"),
    });
    this.#open = { closeWindow, startedAt: now, lastChunkAt: null };
  }

  stop(reason: string, how = "capture stopped"): void {
    if (!this.#open) return;
    this.#open.closeWindow();
    this.#open = null;
    this.#lastStopAt = Date.now();
    this.#listeners.onClosed(`${how}: ${reason}`);
    roomLog(`capture stop (${reason})`);
  }

  /** A capture that has stalled is closed by this look. */
  checkSound(now: number): "fresh" | "stale" | "stalled" {
    if (!this.#open) return "stalled";
    const { startedAt, lastChunkAt } = this.#open;
    if (lastChunkAt === null ? now - startedAt > FIRST_CHUNK_GRACE_MS : now - lastChunkAt > STALL_MS) {
      this.#fail(STALLED);
      return "stalled";
    }
    if (lastChunkAt !== null && now - startedAt >= HEALTHY_CAPTURE_MS) this.#failures = 0;
    return now - (lastChunkAt ?? now) <= STALE_AUDIO_MS ? "fresh" : "stale";
  }

  endBackOff(): void {
    this.#unavailable = null;
  }

  forgetFailures(): void {
    this.endBackOff();
    this.#failures = 0;
  }

  #takeChunk(samples: Float32Array): void {
    const now = Date.now();
    // A computer that slept may send sound before it ticks. What was heard before its sleep must start nothing.
    if (!this.#open || this.checkSound(now) === "stalled") return;
    this.#open.lastChunkAt = now;
    this.#listeners.onSound(samples);
  }

  #opened({ sampleRate, device }: RoomCaptureStarted): void {
    const rate = sampleRate > 0 ? ` (${Math.round(sampleRate)} Hz)` : "";
    const again = this.#unavailable ? " — available again" : "";
    roomLog(`microphone open${rate}${device ? ` device=${device}` : ""}${again}`);
    this.device = device ?? null;
    this.#unavailable = null;
    this.#listeners.refreshStatus();
  }

  #fail({ code, detail }: RoomCaptureError, how?: string): void {
    this.#listeners.onFailure(code);
    this.stop(code, how);
    const restMs = RETRY_BACKOFF_MS[this.#failures] ?? LONGEST_BACKOFF_MS;
    this.#failures += 1;
    this.#unavailable = { detail, restMs };
    roomLog(`unavailable: ${code} — retry in ${inSeconds(restMs)} s`);
    this.#listeners.refreshStatus();
  }
}
