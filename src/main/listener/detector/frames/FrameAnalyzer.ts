import { clamp } from "../../../../shared/clamp.ts";
import type { RoomListenerConfig } from "../config.ts";
import { EPS, hannWindow, powerToDb, sumOfSquares } from "../numbers.ts";
import { Fft } from "./Fft.ts";
import { type MelBand, melFilterBank } from "./melBands.ts";
import { type Pitch, PitchSearch } from "./PitchSearch.ts";

/** All that is known of one frame of sound. */
export interface FrameFeatures extends Pitch {
  levelDb: number;
  speechBandDb: number;
  speechBandEnergy: number;
  /** The band that a wall or a distance takes away first. */
  presenceEnergy: number;
  speechBandShare: number;
  lowBandShare: number;
  /** Near 0 for a tone, above 0.5 for noise. */
  flatness: number;
  melDb: Float64Array;
}

export function createFrameFeatures(melBands: number): FrameFeatures {
  return {
    levelDb: -120,
    speechBandDb: -120,
    speechBandEnergy: 0,
    presenceEnergy: 0,
    speechBandShare: 0,
    lowBandShare: 0,
    flatness: 1,
    f0Hz: 0,
    aperiodicity: 1,
    melDb: new Float64Array(melBands),
  };
}

/** Bins of the spectrum, both ends included. */
interface Band {
  first: number;
  last: number;
}

/** Measures frames. It runs sixty times a second all day, so it allocates nothing once it is built. */
export class FrameAnalyzer {
  readonly #fft: Fft;
  readonly #pitch: PitchSearch;
  readonly #window: Float64Array;
  /** Makes the powers of the bins add up to the frame's mean square. */
  readonly #powerScale: number;
  readonly #bands: Record<"total" | "speech" | "low" | "presence" | "flatness", Band>;
  readonly #melBands: MelBand[];
  readonly #re: Float64Array;
  readonly #im: Float64Array;
  readonly #power: Float64Array;

  constructor(config: RoomListenerConfig) {
    const { frameSize, sampleRate } = config;
    const binHz = sampleRate / frameSize;
    const band = (lowHz: number, highHz: number): Band => ({
      first: clamp(Math.ceil(lowHz / binHz), 1, frameSize / 2),
      last: clamp(Math.floor(highHz / binHz), 1, frameSize / 2 - 1),
    });
    this.#fft = new Fft(frameSize);
    this.#pitch = new PitchSearch(config);
    this.#window = hannWindow(frameSize);
    this.#powerScale = 2 / (frameSize * sumOfSquares(this.#window));
    this.#bands = {
      total: band(80, 8000),
      speech: band(config.speechBandLowHz, config.speechBandHighHz),
      low: band(80, 1000),
      presence: band(config.presenceLowHz, config.presenceHighHz),
      flatness: band(300, 4000),
    };
    this.#melBands = melFilterBank(config);
    this.#re = new Float64Array(frameSize);
    this.#im = new Float64Array(frameSize);
    this.#power = new Float64Array(frameSize / 2 + 1);
  }

  /** Fills in everything but the pitch. */
  analyzeSpectrum(frame: Float32Array, out: FrameFeatures): void {
    this.#measurePowers(frame);
    const total = this.#energy(this.#bands.total);
    const speech = this.#energy(this.#bands.speech);
    out.levelDb = powerToDb(sumOfSquares(frame) / frame.length);
    out.speechBandEnergy = speech;
    out.speechBandDb = powerToDb(speech);
    out.presenceEnergy = this.#energy(this.#bands.presence);
    out.speechBandShare = total > EPS ? speech / total : 0;
    out.lowBandShare = total > EPS ? this.#energy(this.#bands.low) / total : 0;
    out.flatness = this.#flatness(this.#bands.flatness);
    for (let band = 0; band < out.melDb.length; band += 1) out.melDb[band] = this.#level(this.#melBands[band]!);
  }

  analyzePitch(pitchFrame: Float32Array, out: Pitch): void {
    this.#pitch.analyze(pitchFrame, out);
  }

  #measurePowers(frame: Float32Array): void {
    const re = this.#re;
    const im = this.#im.fill(0);
    const power = this.#power;
    for (let i = 0; i < re.length; i += 1) re[i] = frame[i]! * this.#window[i]!;
    this.#fft.transform(re, im);
    for (let k = 0; k < power.length; k += 1) power[k] = (re[k]! * re[k]! + im[k]! * im[k]!) * this.#powerScale;
  }

  #energy({ first, last }: Band): number {
    let sum = 0;
    for (let k = first; k <= last; k += 1) sum += this.#power[k]!;
    return sum;
  }

  /** The geometric mean over the arithmetic one. */
  #flatness(band: Band): number {
    const count = band.last - band.first + 1;
    let logSum = 0;
    for (let k = band.first; k <= band.last; k += 1) logSum += Math.log(this.#power[k]! + EPS);
    return Math.exp(logSum / count) / (this.#energy(band) / count + EPS);
  }

  #level({ firstBin, weights }: MelBand): number {
    let sum = 0;
    for (let i = 0; i < weights.length; i += 1) sum += this.#power[firstBin + i]! * weights[i]!;
    return powerToDb(sum);
  }
}
