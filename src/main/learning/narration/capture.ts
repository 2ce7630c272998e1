// Records what a person says during a demo, with a level and live captions. Whatever fails here, the demo goes on.
import type { NarrationCaption } from "../../../shared/narration.ts";
import { log, messageOf } from "../../base/log.ts";
import { withTimeout } from "../../base/time/timing.ts";
import { NarrationWindow } from "./NarrationWindow.ts";
import { liveCaptionsAddress, resolveDeepgramAuth } from "./speechService.ts";

const LEVEL_POLL_MS = 400;
const LIVE_AUTH_TIMEOUT_MS = 12_000;
const LIVE_DRAIN_INTERVAL_MS = 300;
const AUDIO_PIECE_BYTES = 1024 * 1024;

export interface NarrationCaptureOptions {
  onCaption?(caption: NarrationCaption): void;
  /** Once at most: captions could not start, or have stopped coming. */
  onCaptionsUnavailable?(): void;
  /** Once: from here on nothing is recorded, and what was said before may be lost too. */
  onLost?(): void;
}

export interface NarrationAudio {
  audio: Buffer<ArrayBuffer>;
  mimeType: string;
}

export interface NarrationCapture {
  audioStartedAtMs: number;
  /** From 0 to 1; null while there is none. */
  micLevel(): number | null;
  /** Ends it at once, and drops the audio. */
  dispose(): void;
  /** Ends it and answers what was said; null when that is lost, or was taken before. Never fails. */
  finish(): Promise<NarrationAudio | null>;
}

/** Null when it could not start. Never fails. */
export async function startNarrationCapture(options: NarrationCaptureOptions = {}): Promise<NarrationCapture | null> {
  let window: NarrationWindow | undefined;
  try {
    window = new NarrationWindow();
    await window.load();
    const started = await window.call("start");
    if (started.ok) return runningCapture(window, options);
    log("demoAudio", `mic capture unavailable (silent demo): ${started.error}`);
  } catch (error) {
    log("demoAudio", `narration capture failed to start (silent demo): ${messageOf(error)}`);
  }
  window?.close();
  return null;
}

function runningCapture(window: NarrationWindow, options: NarrationCaptureOptions): NarrationCapture {
  let finished = false;
  let level: number | null = null;
  let lost = false;
  const isRecording = () => !finished && window.isOpen;
  const noteLost = () => {
    if (!lost && !finished) options.onLost?.();
    lost = true;
  };

  poll(LEVEL_POLL_MS, isRecording, async () => {
    const status = await window.call("status");
    level = status.ended ? null : status.level;
    if (status.ended) noteLost();
  });
  window.whenGone(noteLost);
  if (options.onCaption || options.onCaptionsUnavailable) void followCaptions(window, isRecording, options);

  return {
    audioStartedAtMs: Date.now(),
    micLevel: () => (window.isOpen ? level : null),
    dispose: () => window.close(),
    async finish() {
      if (!isRecording()) return null;
      finished = true;
      try {
        const stopped = await window.call("stop");
        return stopped.bytes > 0 ? { audio: await fetchAudio(window, stopped.bytes), mimeType: stopped.mime } : null;
      } catch (error) {
        log("demoAudio", `narration finalize failed (silent demo): ${messageOf(error)}`);
        return null;
      } finally {
        window.close();
      }
    },
  };
}

/** In pieces: half an hour in one answer holds up the event loop, and on a slow computer outlasts a call's limit. */
async function fetchAudio(window: NarrationWindow, bytes: number): Promise<Buffer<ArrayBuffer>> {
  const pieces: Buffer[] = [];
  for (let from = 0; from < bytes; from += AUDIO_PIECE_BYTES) {
    pieces.push(Buffer.from(await window.call("audio", from, from + AUDIO_PIECE_BYTES), "base64"));
  }
  return Buffer.concat(pieces);
}

/** A stream that drops is not opened again. */
async function followCaptions(window: NarrationWindow, isRecording: () => boolean, options: NarrationCaptureOptions) {
  let reported = false;
  const reportUnavailable = () => {
    if (!reported && isRecording()) options.onCaptionsUnavailable?.();
    reported = true;
  };
  try {
    const { scheme, credential } = await withTimeout(resolveDeepgramAuth("live"), LIVE_AUTH_TIMEOUT_MS, "no grant");
    if (!isRecording()) return;
    const { ok } = await window.call("openLive", liveCaptionsAddress(), [scheme.toLowerCase(), credential]);
    if (!ok) return reportUnavailable();
  } catch {
    return reportUnavailable();
  }
  poll(LIVE_DRAIN_INTERVAL_MS, isRecording, async () => {
    const { captions, failed } = await window.call("drain");
    if (failed) reportUnavailable();
    for (const caption of captions) options.onCaption?.(caption);
  });
}

/** Each read waits for the one before it; one that fails changes nothing. */
function poll(ms: number, goesOn: () => boolean, read: () => Promise<void>): void {
  setTimeout(async () => {
    if (!goesOn()) return;
    await read().catch(() => {});
    poll(ms, goesOn, read);
  }, ms).unref();
}
