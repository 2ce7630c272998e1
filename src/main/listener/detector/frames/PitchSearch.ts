import { clamp } from "../../../../shared/clamp.ts";
import type { RoomListenerConfig } from "../config.ts";
import { EPS, sumOfSquares, table } from "../numbers.ts";

export interface Pitch {
  /** 0 for silence. A frame without a clear period still names its best guess. */
  f0Hz: number;
  /** From 0, a perfect period, to 1. */
  aperiodicity: number;
}

const TAP_COUNT = 31;
const { TAPS, TAP_PLACES } = halfBandFilter();

/** The YIN method, at half the sample rate. This is where most of the detector's time goes. */
export class PitchSearch {
  readonly #rate: number;
  readonly #threshold: number;
  readonly #shortestLag: number;
  readonly #longestLag: number;
  readonly #window: number;
  readonly #signal: Float64Array;
  /** By lag: how unlike itself the signal is, against the mean of all shorter lags. */
  readonly #unlikeness: Float64Array;

  constructor({ sampleRate, pitchFrameSize, f0MinHz, f0MaxHz, yinThreshold }: RoomListenerConfig) {
    const length = Math.floor((pitchFrameSize - TAP_COUNT) / 2) + 1;
    this.#rate = sampleRate / 2;
    this.#threshold = yinThreshold;
    this.#shortestLag = Math.max(2, Math.floor(this.#rate / f0MaxHz));
    this.#longestLag = Math.ceil(this.#rate / f0MinHz);
    this.#window = length - this.#longestLag - 1;
    if (this.#window < 32) throw new Error("room-listener: pitchFrameSize too short for f0MinHz");
    this.#signal = new Float64Array(length);
    this.#unlikeness = new Float64Array(this.#longestLag + 2);
  }

  analyze(frame: Float32Array, out: Pitch): void {
    this.#halveRate(frame);
    if (sumOfSquares(this.#signal) / this.#signal.length < 1e-10) {
      out.f0Hz = 0;
      out.aperiodicity = 1;
      return;
    }
    const lag = this.#bestLag();
    out.f0Hz = this.#rate / this.#refined(lag);
    out.aperiodicity = clamp(this.#unlikeness[lag]!, 0, 1);
  }

  #halveRate(frame: Float32Array): void {
    const signal = this.#signal;
    for (let i = 0; i < signal.length; i += 1) {
      let sum = 0;
      for (let tap = 0; tap < TAPS.length; tap += 1) sum += TAPS[tap]! * frame[2 * i + TAP_PLACES[tap]!]!;
      signal[i] = sum;
    }
  }

  /** The bottom of the first dip under the threshold, which spares all longer lags; without one, the lowest point. */
  #bestLag(): number {
    const unlikeness = this.#unlikeness;
    let best = this.#shortestLag;
    let total = 0;
    for (let lag = 1; lag <= this.#longestLag; lag += 1) {
      const difference = this.#difference(lag);
      total += difference;
      unlikeness[lag] = total > 0 ? (difference * lag) / total : 1;
      if (lag <= best) continue;
      if (unlikeness[lag]! < unlikeness[best]!) best = lag;
      else if (unlikeness[best]! < this.#threshold) break;
    }
    return best;
  }

  #difference(lag: number): number {
    const signal = this.#signal;
    const window = this.#window;
    let sum = 0;
    for (let i = 0; i < window; i += 1) {
      const apart = signal[i]! - signal[i + lag]!;
      sum += apart * apart;
    }
    return sum;
  }

  /** The bottom of the parabola through a lag and its two neighbours. */
  #refined(lag: number): number {
    if (lag >= this.#longestLag) return lag;
    const before = this.#unlikeness[lag - 1]!;
    const after = this.#unlikeness[lag + 1]!;
    const bend = before - 2 * this.#unlikeness[lag]! + after;
    return bend > EPS ? lag + (0.5 * (before - after)) / bend : lag;
  }
}

/** A low-pass at a quarter of the rate. Every second tap is zero, and is left out. */
function halfBandFilter() {
  const last = TAP_COUNT - 1;
  const all = table(TAP_COUNT, (i) => {
    const m = i - last / 2;
    const sinc = m === 0 ? 0.5 : Math.sin(0.5 * Math.PI * m) / (Math.PI * m);
    return sinc * (0.54 - 0.46 * Math.cos((2 * Math.PI * i) / last));
  });
  const sum = all.reduce((a, b) => a + b);
  const places = Int32Array.from(all.keys()).filter((i) => Math.abs(all[i]! / sum) > EPS);
  return { TAPS: Float64Array.from(places, (i) => all[i]! / sum), TAP_PLACES: places };
}
