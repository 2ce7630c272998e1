import type { RoomListenerConfig } from "../config.ts";
import { createFrameFeatures, FrameAnalyzer, type FrameFeatures } from "./FrameAnalyzer.ts";

/** The newest frame. It holds until the next one. */
export interface Frame {
  readonly index: number;
  /** How much sound has been heard up to its end. */
  readonly audioTimeMs: number;
  readonly features: FrameFeatures;
  /** Fills in the pitch of `features`. It is searched only for frames that a tier asks about, and only once. */
  measurePitch(): void;
}

/** Cuts sound into overlapping frames and measures each, for both tiers. Its 48 ms are all the sound that is kept. */
export class FrameStream implements Frame {
  index = -1;
  readonly features: FrameFeatures;

  readonly #config: RoomListenerConfig;
  readonly #analyzer: FrameAnalyzer;
  readonly #onFrame: (frame: Frame) => void;
  readonly #pitchFrame: Float32Array;
  /** The end of the pitch frame. */
  readonly #spectralFrame: Float32Array;
  #filled = 0;
  #taken = 0;
  #pitchMeasured = false;

  constructor(config: RoomListenerConfig, onFrame: (frame: Frame) => void) {
    this.#config = config;
    this.#analyzer = new FrameAnalyzer(config);
    this.#onFrame = onFrame;
    this.#pitchFrame = new Float32Array(config.pitchFrameSize);
    this.#spectralFrame = this.#pitchFrame.subarray(-config.frameSize);
    this.features = createFrameFeatures(config.melBands);
  }

  get audioTimeMs(): number {
    return (this.#taken * 1000) / this.#config.sampleRate;
  }

  push(samples: Float32Array): void {
    for (let i = 0; i < samples.length; i += 1) {
      this.#pitchFrame[this.#filled] = samples[i] || 0;
      this.#filled += 1;
      this.#taken += 1;
      if (this.#filled === this.#pitchFrame.length) this.#processFrame();
    }
  }

  measurePitch(): void {
    if (!this.#pitchMeasured) this.#analyzer.analyzePitch(this.#pitchFrame, this.features);
    this.#pitchMeasured = true;
  }

  #processFrame(): void {
    this.index += 1;
    this.#pitchMeasured = false;
    this.#analyzer.analyzeSpectrum(this.#spectralFrame, this.features);
    this.#onFrame(this);
    this.#pitchFrame.copyWithin(0, this.#config.hopSize);
    this.#filled -= this.#config.hopSize;
  }
}

export function hopMsOf({ hopSize, sampleRate }: RoomListenerConfig): number {
  return (hopSize * 1000) / sampleRate;
}

/** The middle of a frame's spectral window. */
export function frameTimeMs({ pitchFrameSize, hopSize, frameSize, sampleRate }: RoomListenerConfig, index: number) {
  return ((pitchFrameSize + index * hopSize - frameSize / 2) * 1000) / sampleRate;
}
