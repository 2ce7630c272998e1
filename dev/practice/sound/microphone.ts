// The practice's microphone plays a file, in a loop. Chromium reads it anew each time that a page opens the microphone.
import { join } from "node:path";
import { writeWhole } from "../../../src/main/base/files/wholeFile.ts";
import { SAMPLE_RATE } from "./sounds.ts";

/** In the home of the program under trial. While there is no such file, the microphone is silent. */
export const microphoneFile = (home: string) => join(home, "microphone.wav");

export function playIntoMicrophone(home: string, sound: Float32Array): void {
  const wav = Buffer.alloc(44 + 2 * sound.length);
  wav.write("RIFF");
  wav.writeUInt32LE(wav.length - 8, 4);
  wav.write("WAVEfmt ", 8);
  wav.writeUInt32LE(16, 16);
  // Plain samples, one channel, 16 bits.
  wav.writeUInt16LE(1, 20);
  wav.writeUInt16LE(1, 22);
  wav.writeUInt32LE(SAMPLE_RATE, 24);
  wav.writeUInt32LE(2 * SAMPLE_RATE, 28);
  wav.writeUInt16LE(2, 32);
  wav.writeUInt16LE(16, 34);
  wav.write("data", 36);
  wav.writeUInt32LE(2 * sound.length, 40);
  for (const [i, sample] of sound.entries()) wav.writeInt16LE(Math.max(-1, Math.min(1, sample)) * 32_767, 44 + 2 * i);
  writeWhole(microphoneFile(home), wav);
}
