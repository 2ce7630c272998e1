import type { PaintedOverlayState } from "../../../shared/chrome/overlayState.ts";

const CHIME = { gain: 0.35, attackSeconds: 0.008, noteSeconds: 0.18, octaveGain: 0.18 };
const NOTES = [
  { hertz: 880, atSeconds: 0 },
  { hertz: 1175, atSeconds: 0.2 },
];

let armedFor = "";
let repeat: ReturnType<typeof setInterval> | undefined;
let audio: AudioContext | undefined;

/** Calls for attention at the question's own interval. The same question painted again keeps its rhythm. */
export function armChime(state: PaintedOverlayState): void {
  const everyMs = state.kind === "question" ? Math.round(state.alertEveryMs ?? 0) : 0;
  if (state.kind !== "question" || everyMs < 1000) {
    stopChime();
    return;
  }
  const key = JSON.stringify([everyMs, state.headline, state.options]);
  if (key === armedFor) return;
  stopChime();
  armedFor = key;
  playChime();
  repeat = setInterval(playChime, everyMs);
}

export function stopChime(): void {
  clearInterval(repeat);
  armedFor = "";
}

function playChime(): void {
  try {
    audio ??= new AudioContext();
    if (audio.state === "suspended") audio.resume().catch(() => undefined);
    const master = new GainNode(audio, { gain: CHIME.gain });
    master.connect(audio.destination);
    const start = audio.currentTime + 0.01;
    for (const { hertz, atSeconds } of NOTES) {
      playTone(audio, master, hertz, start + atSeconds, 1);
      playTone(audio, master, hertz * 2, start + atSeconds, CHIME.octaveGain);
    }
  } catch {
    // No sound on this computer: the question is on screen all the same.
  }
}

function playTone(audio: AudioContext, master: GainNode, hertz: number, start: number, level: number): void {
  const end = start + CHIME.noteSeconds;
  const gain = new GainNode(audio, { gain: 0 });
  gain.gain.setValueAtTime(0, start);
  gain.gain.linearRampToValueAtTime(level, start + CHIME.attackSeconds);
  gain.gain.exponentialRampToValueAtTime(0.0001, end);
  const tone = new OscillatorNode(audio, { frequency: hertz });
  tone.connect(gain).connect(master);
  tone.start(start);
  tone.stop(end + 0.02);
}
