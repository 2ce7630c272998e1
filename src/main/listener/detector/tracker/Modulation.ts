/*
 * Measures how strongly the sound level wavers within a configured range of rates. Each level goes
 * into a sliding buffer, and on frames whose index divides by four a windowed Fourier sum over
 * that buffer renews the two published figures. The cosine and sine tables are built once in the
 * constructor, so an update needs no trigonometry. Between updates the figures keep their last
 * values.
 */
import type { RoomListenerConfig } from "../config.ts";
import { hopMsOf } from "../frames/FrameStream.ts";
import { hannWindow, sumOfSquares, table } from "../numbers.ts";

const FRAMES_TO_UPDATE = 4;
const FASTEST_HZ = 16;

/** How the level of the last second rises and falls at the pace of syllables. A hum or a drill has none of it. */
export class Modulation {
  /** The part of all rise and fall that has that pace. */
  share = 0;
  /**
   * The root mean square of the swing at that pace: a steady sine of 6 dB either way comes out
   * near 4.2.
   */
  depthDb = 0;

  /** Oldest first. */
  readonly #envelope: Float64Array;
  readonly #lowBin: number;
  readonly #highBin: number;
  /** From bin 1 on, with the window worked in. */
  readonly #waves: { cos: Float64Array; sin: Float64Array }[];
  readonly #scale: number;

  constructor(config: RoomListenerConfig) {
    const hopMs = hopMsOf(config);
    const length = Math.max(16, Math.round(config.modulationWindowMs / hopMs));
    // With 100 hops of 10 ms a bin is 1 Hz wide, so 4 Hz is bin 4.
    const binOf = (hz: number) => Math.round(hz / (1000 / hopMs / length));
    const window = hannWindow(length);
    const wave = (shape: (angle: number) => number, bin: number) =>
      table(length, (i) => window[i]! * shape((2 * Math.PI * bin * i) / length));
    this.#envelope = new Float64Array(length);
    this.#lowBin = Math.max(1, binOf(config.modulationLowHz));
    this.#highBin = Math.max(this.#lowBin, binOf(config.modulationHighHz));
    // Stays below half the frame rate, and otherwise reaches past the syllable range so that
    // faster flutter counts in the total.
    const bins = Math.min(Math.floor(length / 2) - 1, Math.max(this.#highBin + 1, binOf(FASTEST_HZ)));
    this.#waves = Array.from({ length: bins }, (_, i) => ({ cos: wave(Math.cos, i + 1), sin: wave(Math.sin, i + 1) }));
    this.#scale = 2 / (length * sumOfSquares(window));
  }

  take(frameIndex: number, levelDb: number): void {
    this.#envelope.copyWithin(0, 1)[this.#envelope.length - 1] = levelDb;
    if (frameIndex % FRAMES_TO_UPDATE === 0) this.#updateModulation();
  }

  #updateModulation(): void {
    const envelope = this.#envelope;
    let mean = 0;
    for (let i = 0; i < envelope.length; i += 1) mean += envelope[i]! / envelope.length;
    let all = 0;
    let syllables = 0;
    for (let bin = 1; bin <= this.#waves.length; bin += 1) {
      const { cos, sin } = this.#waves[bin - 1]!;
      let re = 0;
      let im = 0;
      for (let i = 0; i < envelope.length; i += 1) {
        re += (envelope[i]! - mean) * cos[i]!;
        im += (envelope[i]! - mean) * sin[i]!;
      }
      all += re * re + im * im;
      if (bin >= this.#lowBin && bin <= this.#highBin) syllables += re * re + im * im;
    }
    // A flat envelope would give 0 / 0.
    this.share = all > 1e-9 ? syllables / all : 0;
    this.depthDb = Math.sqrt(syllables * this.#scale);
  }
}
