// Nobody sees this page. It records what a person says while they show a job, and keeps that in memory.

import type { NarrationPage } from "../../shared/narration.ts";
import { within } from "../shared/timing.ts";
import { closeLive, drain, openLive, sendLive } from "./liveCaptions.ts";

const FORMATS = ["audio/webm;codecs=opus", "audio/webm"];
const SLICE_MS = 500;
const STOP_WAIT_MS = 10_000;
const METER_MS = 100;
const METER_GAIN = 4;

const slices: Blob[] = [];
let recorder: MediaRecorder | null = null;
let recorded = new Blob();
let level: number | null = null;
let stopMeter = () => {};

const narration: NarrationPage = {
  start,
  status: () => ({ level, ended: recorder?.state === "inactive" }),
  openLive: (address, protocols) => ({ ok: recorder !== null && openLive(address, protocols, slices) }),
  drain,
  stop,
  audio,
};
Object.assign(window, { narration });

async function start(): ReturnType<NarrationPage["start"]> {
  try {
    const asItIs = { autoGainControl: false, echoCancellation: false, noiseSuppression: false };
    const stream = await navigator.mediaDevices.getUserMedia({ audio: asItIs, video: false });
    startMeter(stream);
    recorder = new MediaRecorder(stream, { mimeType: FORMATS.find((type) => MediaRecorder.isTypeSupported(type)) });
    recorder.addEventListener("dataavailable", ({ data }) => {
      if (data.size === 0) return;
      slices.push(data);
      sendLive(data);
    });
    recorder.start(SLICE_MS);
    return { ok: true, mime: recorder.mimeType || "audio/webm" };
  } catch (error) {
    return { ok: false, error: String(error) };
  }
}

async function stop(): ReturnType<NarrationPage["stop"]> {
  closeLive();
  const stopping = recorder;
  recorder = null;
  // A recorder forgets its type when it stops.
  const mime = slices[0]?.type || stopping?.mimeType || "audio/webm";
  if (stopping && stopping.state !== "inactive") {
    const stopped = new Promise((resolve) => stopping.addEventListener("stop", resolve));
    stopping.stop();
    await within(stopped, STOP_WAIT_MS);
  }
  for (const track of stopping?.stream.getTracks() ?? []) track.stop();
  stopMeter();
  recorded = new Blob(slices.splice(0));
  return { bytes: recorded.size, mime };
}

async function audio(from: number, to: number): Promise<string> {
  const reader = new FileReader();
  await new Promise((resolve) => {
    reader.addEventListener("loadend", resolve);
    reader.readAsDataURL(recorded.slice(from, to));
  });
  if (typeof reader.result !== "string") throw new Error("read failed");
  return reader.result.split(",")[1] ?? "";
}

/** By a timer: a window that is never shown paints no frames. */
function startMeter(stream: MediaStream): void {
  try {
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, { fftSize: 512 });
    const bytes = new Uint8Array(analyser.fftSize);
    context.createMediaStreamSource(stream).connect(analyser);
    const timer = setInterval(() => {
      analyser.getByteTimeDomainData(bytes);
      const power = bytes.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0) / bytes.length;
      level = Math.min(1, METER_GAIN * Math.sqrt(power));
    }, METER_MS);
    stopMeter = () => {
      clearInterval(timer);
      void context.close();
    };
  } catch {
    // The recording does without a level.
  }
}
