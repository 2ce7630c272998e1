// Bands as wide as the ear hears them: narrow in the bass, wide in the treble.
import type { RoomListenerConfig } from "../config.ts";
import { table } from "../numbers.ts";

/** A triangle over the bins of the spectrum, from `firstBin` on. */
export interface MelBand {
  firstBin: number;
  weights: Float64Array;
}

export function melFilterBank({ sampleRate, frameSize, melBands, melLowHz, melHighHz }: RoomListenerConfig): MelBand[] {
  const binHz = sampleRate / frameSize;
  const low = hzToMel(melLowHz);
  const high = hzToMel(Math.min(melHighHz, sampleRate / 2 - binHz));
  const edge = (index: number) => melToHz(low + ((high - low) * index) / (melBands + 1));

  return Array.from({ length: melBands }, (_, band) => {
    const [left, centre, right] = [edge(band), edge(band + 1), edge(band + 2)];
    const firstBin = Math.max(1, Math.ceil(left / binHz));
    const lastBin = Math.min(frameSize / 2, Math.floor(right / binHz));
    const weights = table(Math.max(0, lastBin - firstBin + 1), (i) => {
      const hz = (firstBin + i) * binHz;
      const [distance, width] = hz <= centre ? [hz - left, centre - left] : [right - hz, right - centre];
      return Math.max(0, distance / Math.max(1e-9, width));
    });
    if (weights.some((weight) => weight > 0)) return { firstBin, weights };
    return { firstBin: Math.max(1, Math.round(centre / binHz)), weights: Float64Array.of(1) };
  });
}

const hzToMel = (hz: number) => 2595 * Math.log10(1 + hz / 700);
const melToHz = (mel: number) => 700 * (10 ** (mel / 2595) - 1);
