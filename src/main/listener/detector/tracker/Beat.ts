import type { RoomListenerConfig } from "../config.ts";
import { hopMsOf } from "../frames/FrameStream.ts";
import { EPS } from "../numbers.ts";

/** A room that is quieter than this share of the time has no beat. */
const MIN_ACTIVITY = 0.3;
/** Frames to each side over which the slow trend is taken. */
const TREND_REACH = 8;

/** Whether sounds begin at a steady pace, as they do in music and don't in talk. */
export class Beat {
  /** Of the latest analysis, from 0 to 1. */
  strength = 0;
  /** Those within the music window, oldest first. */
  readonly analyses: { atMs: number; found: boolean }[] = [];

  readonly #config: RoomListenerConfig;
  readonly #shortestLag: number;
  readonly #longestLag: number;
  /** Two rings with one write position. */
  readonly #onsets: Float64Array;
  readonly #active: Uint8Array;
  #position = 0;
  #activeCount = 0;
  /** No band can rise above this, so the first frame has no onset. */
  readonly #previousMelDb: Float64Array;
  readonly #smoothed: Float64Array;
  readonly #pulses: Float64Array;
  /** At each index, the energy of the pulses before it. */
  readonly #energyBefore: Float64Array;
  readonly #correlation: Float64Array;

  constructor(config: RoomListenerConfig) {
    const hopMs = hopMsOf(config);
    const length = Math.max(64, Math.round(config.beatWindowMs / hopMs));
    this.#config = config;
    this.#shortestLag = Math.max(2, Math.floor(60_000 / config.beatMaxBpm / hopMs));
    this.#longestLag = Math.max(this.#shortestLag + 1, Math.ceil(60_000 / config.beatMinBpm / hopMs));
    if (3 * this.#longestLag + 2 >= length) throw new Error("room-listener: beatWindowMs too short for beatMinBpm");
    this.#onsets = new Float64Array(length);
    this.#active = new Uint8Array(length);
    this.#previousMelDb = new Float64Array(config.melBands).fill(Number.POSITIVE_INFINITY);
    this.#smoothed = new Float64Array(length);
    this.#pulses = new Float64Array(length);
    this.#energyBefore = new Float64Array(length + 1);
    this.#correlation = new Float64Array(3 * this.#longestLag + 3);
  }

  take(melDb: Float64Array, loudEnough: boolean): void {
    let rise = 0;
    for (let band = 0; band < melDb.length; band += 1) rise += Math.max(0, melDb[band]! - this.#previousMelDb[band]!);
    this.#previousMelDb.set(melDb);
    const at = this.#position;
    this.#onsets[at] = loudEnough ? rise : 0;
    this.#activeCount += Number(loudEnough) - this.#active[at]!;
    this.#active[at] = Number(loudEnough);
    this.#position = (at + 1) % this.#onsets.length;
  }

  updateBeat(nowMs: number): void {
    const { beatStrengthMin, musicWindowMs } = this.#config;
    this.strength = this.#activeCount >= MIN_ACTIVITY * this.#active.length ? this.#measure() : 0;
    this.analyses.push({ atMs: nowMs, found: this.strength >= beatStrengthMin });
    while (this.analyses[0] && this.analyses[0].atMs <= nowMs - musicWindowMs) this.analyses.shift();
  }

  /** A beat repeats after one, two and three periods: the weakest of the three counts. */
  #measure(): number {
    this.#findPulses();
    this.#correlate();
    let best = 0;
    for (let period = this.#shortestLag; period <= this.#longestLag; period += 0.5)
      best = Math.max(best, Math.min(this.#peakNear(period), this.#peakNear(2 * period), this.#peakNear(3 * period)));
    return best;
  }

  /** The onsets in their order, smoothed, and without their slow trend. */
  #findPulses(): void {
    const smoothed = this.#smoothed;
    const last = smoothed.length - 1;
    const onset = (i: number) => this.#onsets[(this.#position + i) % smoothed.length]!;
    for (let i = 0; i <= last; i += 1)
      smoothed[i] = 0.25 * onset(Math.max(0, i - 1)) + 0.5 * onset(i) + 0.25 * onset(Math.min(last, i + 1));
    for (let i = 0; i <= last; i += 1) {
      const from = Math.max(0, i - TREND_REACH);
      const to = Math.min(last, i + TREND_REACH);
      let sum = 0;
      for (let j = from; j <= to; j += 1) sum += smoothed[j]!;
      const pulse = smoothed[i]! - sum / (to - from + 1);
      this.#pulses[i] = pulse;
      this.#energyBefore[i + 1] = this.#energyBefore[i]! + pulse * pulse;
    }
  }

  #correlate(): void {
    const pulses = this.#pulses;
    const energy = this.#energyBefore;
    const { length } = pulses;
    for (let lag = this.#shortestLag - 1; lag < this.#correlation.length; lag += 1) {
      let sum = 0;
      for (let i = 0; i < length - lag; i += 1) sum += pulses[i]! * pulses[i + lag]!;
      const scale = Math.sqrt(energy[length - lag]! * (energy[length]! - energy[lag]!));
      this.#correlation[lag] = scale > EPS ? sum / scale : 0;
    }
  }

  #peakNear(lag: number): number {
    const at = Math.round(lag);
    return Math.max(this.#correlation[at - 1]!, this.#correlation[at]!, this.#correlation[at + 1]!);
  }
}
