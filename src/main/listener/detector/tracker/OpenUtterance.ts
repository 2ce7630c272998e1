import type { RoomListenerConfig } from "../config.ts";
import type { Frame } from "../frames/FrameStream.ts";
import { frameTimeMs, hopMsOf } from "../frames/FrameStream.ts";
import { dbToPower, median, percentileSorted, powerToDb } from "../numbers.ts";
import type { Background } from "./Background.ts";
import type { Modulation } from "./Modulation.ts";

/** What is kept of one stretch of voice: a few numbers, from which no word can be had back. */
export interface Utterance {
  startMs: number;
  endMs: number;
  durationMs: number;
  /** Speech in this room, speech from further away, or some other sound. */
  kind: "speech" | "far" | "other";
  medianF0Hz: number;
  /** A low pitch of it, which questions and emphasis don't move. */
  speakerF0Hz: number;
  voicedFrames: number;
  voicedFraction: number;
  /** How long a tone is held; 0 when none lasted two frames. */
  medianVoicedRunMs: number;
  levelDb: number;
  timbre: number[];
}

/** An utterance that is still being spoken. */
export class OpenUtterance {
  readonly startFrame: number;
  lastSpeechFrame = 0;

  readonly #config: RoomListenerConfig;
  readonly #background: Background;
  /** One for each voiced frame. */
  readonly #pitches: number[] = [];
  readonly #runs: number[] = [];
  #run = 0;
  readonly #voicedMelDb: Float64Array;
  #speechFrames = 0;
  readonly #sums = { power: 0, aboveFloorDb: 0, speechBand: 0, presence: 0, modulationShare: 0, modulationDepthDb: 0 };

  constructor(config: RoomListenerConfig, background: Background, startFrame: number) {
    this.#config = config;
    this.#background = background;
    this.startFrame = startFrame;
    this.#voicedMelDb = new Float64Array(config.melBands);
  }

  get durationMs(): number {
    return (this.lastSpeechFrame - this.startFrame + 1) * hopMsOf(this.#config);
  }

  get voicedFraction(): number {
    return this.#pitches.length / this.#speechFrames;
  }

  takeSpeech({ index, features }: Frame, voiced: boolean, modulation: Modulation): void {
    this.lastSpeechFrame = index;
    this.#speechFrames += 1;
    if (voiced) {
      this.#pitches.push(features.f0Hz);
      for (let band = 0; band < features.melDb.length; band += 1) this.#voicedMelDb[band]! += features.melDb[band]!;
      this.#run += 1;
    } else this.closeRun();
    const sums = this.#sums;
    sums.power += dbToPower(features.levelDb);
    sums.aboveFloorDb += features.levelDb - this.#background.floorDb;
    sums.speechBand += features.speechBandEnergy;
    sums.presence += features.presenceEnergy;
    sums.modulationShare += modulation.share;
    sums.modulationDepthDb += modulation.depthDb;
  }

  /** The voice has broken off. */
  closeRun(): void {
    if (this.#run >= 2) this.#runs.push(this.#run);
    this.#run = 0;
  }

  close(): Utterance {
    this.closeRun();
    const { durationMs, voicedFraction } = this;
    const endMs = frameTimeMs(this.#config, this.lastSpeechFrame);
    const medianF0Hz = median(this.#pitches);
    return {
      startMs: endMs - durationMs,
      endMs,
      durationMs,
      kind: this.#kind(),
      medianF0Hz,
      speakerF0Hz: percentileSorted(this.#pitches, this.#config.speakerF0Quantile),
      voicedFrames: this.#pitches.length,
      voicedFraction,
      medianVoicedRunMs: median(this.#runs) * hopMsOf(this.#config),
      levelDb: powerToDb(this.#sums.power / this.#speechFrames),
      timbre: this.#timbre(),
    };
  }

  #kind(): Utterance["kind"] {
    const config = this.#config;
    const sums = this.#sums;
    const mean = (sum: number) => sum / this.#speechFrames;
    const unvoiced = this.voicedFraction < config.minVoicedFraction || this.#pitches.length < 3;
    const steady =
      mean(sums.modulationShare) < config.minModulationShare ||
      mean(sums.modulationDepthDb) < config.minModulationDepthDb;
    if (unvoiced || steady) return "other";

    const speech = mean(sums.speechBand) - Math.max(0, this.#background.speechBandEnergy);
    const presence = mean(sums.presence) - Math.max(0, this.#background.presenceEnergy);
    const presenceDb = speech > 0 && presence > 0 ? 10 * Math.log10(presence / speech) : -60;
    const faint = mean(sums.aboveFloorDb) < config.nearFieldMarginDb;
    return faint || presenceDb < config.minPresenceDb ? "far" : "speech";
  }

  /** The shape of the voice's spectrum without its loudness: a cosine transform that leaves out its first term. */
  #timbre(): number[] {
    const { melBands, timbreCoeffs } = this.#config;
    const scale = Math.sqrt(2 / melBands) / Math.max(1, this.#pitches.length);
    const term = (m: number) =>
      this.#voicedMelDb.reduce((sum, db, band) => sum + db * Math.cos((Math.PI * m * (band + 0.5)) / melBands), 0);
    return Array.from({ length: timbreCoeffs }, (_, i) => scale * term(i + 1));
  }
}
