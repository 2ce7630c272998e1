// What can be heard in the practice. The voices are espeak-ng's, made when they are asked for.
import { execFileSync } from "node:child_process";

export const SAMPLE_RATE = 16_000;

const DENTIST = "en-us+m3";
const PATIENT = "en-us+f3";
const TURNS = [
  "Good morning, what brings you in today?",
  "My lower left molar hurts when I drink.",
  "How long has that been going on?",
  "About two weeks, mostly in the evening.",
  "Let me have a look. Open wide, please.",
  "It is the one right at the back.",
  "I can see a small crack in the old filling.",
  "Will you have to replace it today?",
  "We will take a picture first, and then decide.",
  "All right, I have time until eleven.",
];

/** Each is about half a minute long, and can be played in a loop. */
export const SOUNDS = {
  silence: () => new Float32Array(30 * SAMPLE_RATE),
  /** Two voices that take turns. */
  visit: () => inRoom(TURNS.flatMap((turn, i) => [speech(turn, i % 2 ? PATIENT : DENTIST), pause(1.3)])),
  /** One voice without pauses. */
  radio: () => inRoom(TURNS.flatMap((turn) => [speech(turn, DENTIST), pause(0.1)])),
  /** A drum and a plucked note, 120 times a minute. */
  beat: () =>
    inRoom([
      tone(30, (t) => {
        const age = t % 0.5;
        return 0.3 * Math.exp(-12 * age) * (buzz(t, t % 2 < 1 ? 147 : 196) + Math.sin(2 * Math.PI * 60 * age));
      }),
    ]),
  /** A motor that runs for four seconds and rests for one. */
  hum: () => inRoom([tone(30, (t) => (t % 5 < 4 ? 0.1 * buzz(t, 180) : 0))]),
};

export type SoundName = keyof typeof SOUNDS;

/** One sentence, without the silence around it. */
export function speech(text: string, voice = DENTIST): Float32Array {
  const wav = execFileSync("espeak-ng", ["-v", voice, "--stdout"], { input: text, timeout: 20_000 });
  const step = wav.readUInt32LE(24) / SAMPLE_RATE;
  const at = (index: number) => wav.readInt16LE(44 + 2 * index) / 32_768;
  const samples = Float32Array.from({ length: Math.floor(((wav.length - 44) / 2 - 1) / step) }, (_, i) => {
    const before = Math.floor(i * step);
    return 0.3 * (at(before) + (at(before + 1) - at(before)) * (i * step - before));
  });
  const audible = (sample: number) => Math.abs(sample) > 0.001;
  return samples.slice(samples.findIndex(audible), samples.findLastIndex(audible));
}

export const pause = (seconds: number) => new Float32Array(Math.round(seconds * SAMPLE_RATE));

export function tone(seconds: number, at: (second: number) => number): Float32Array {
  return pause(seconds).map((_, i) => at(i / SAMPLE_RATE));
}

/** One after the other, over the faint noise of a room. That noise is the same every time. */
export function inRoom(parts: Float32Array[]): Float32Array {
  const all = new Float32Array(parts.reduce((length, part) => length + part.length, 0));
  let filled = 0;
  for (const part of parts) {
    all.set(part, filled);
    filled += part.length;
  }
  let seed = 1;
  return all.map((sample) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return sample + 0.002 * (seed / 2_147_483_647 - 0.5);
  });
}

/** A note with overtones, as a voice has them. */
export function buzz(second: number, hz: number): number {
  let sum = 0;
  for (let overtone = 1; overtone <= 12; overtone += 1)
    sum += Math.sin(2 * Math.PI * hz * overtone * second) / overtone;
  return sum / 2;
}
