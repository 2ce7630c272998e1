import { clamp } from "../../../../shared/clamp.ts";
import type { RoomListenerConfig } from "../config.ts";
import type { FrameFeatures } from "../frames/FrameAnalyzer.ts";
import { hopMsOf } from "../frames/FrameStream.ts";
import { dbToPower, powerToDb } from "../numbers.ts";

const HIST_MIN_DB = -120;
const HIST_STEP_DB = 0.5;
const HIST_BINS = 240;
const FRAMES_TO_DECAY = 64;
const FRAMES_TO_REFRESH = 16;
const UNMEASURED = -1;

/** What the room sounds like while nobody speaks. */
export class Background {
  /** The level of the quietest frames of about the last minute. */
  floorDb: number;
  speechBandEnergy = UNMEASURED;
  presenceEnergy = UNMEASURED;

  readonly #percentile: number;
  readonly #decay: number;
  readonly #levels = new Float64Array(HIST_BINS);
  #mass = 0;
  #gapPower = UNMEASURED;

  constructor(config: RoomListenerConfig) {
    this.floorDb = config.floorInitDbfs;
    this.#percentile = config.floorPercentile;
    this.#decay = Math.exp((-FRAMES_TO_DECAY * hopMsOf(config)) / config.floorTimeConstantMs);
  }

  /** The level between words: music that plays on lifts it far above the floor. */
  get gapDb(): number {
    return this.#gapPower > 0 ? powerToDb(this.#gapPower) : this.floorDb;
  }

  updateFloor(frameIndex: number, levelDb: number): void {
    const levels = this.#levels;
    levels[clamp(Math.floor((levelDb - HIST_MIN_DB) / HIST_STEP_DB), 0, HIST_BINS - 1)]! += 1;
    this.#mass += 1;
    if (frameIndex % FRAMES_TO_DECAY === FRAMES_TO_DECAY - 1) {
      for (let bin = 0; bin < HIST_BINS; bin += 1) levels[bin]! *= this.#decay;
      this.#mass *= this.#decay;
    }
    if (frameIndex % FRAMES_TO_REFRESH !== 0) return;
    let bin = 0;
    for (let sum = levels[0]!; sum < this.#mass * this.#percentile && bin < HIST_BINS - 1; sum += levels[bin]!)
      bin += 1;
    this.floorDb = HIST_MIN_DB + (bin + 0.5) * HIST_STEP_DB;
  }

  /** A frame that lies at the floor. */
  takeQuiet({ speechBandEnergy, presenceEnergy }: FrameFeatures): void {
    this.speechBandEnergy = follow(this.speechBandEnergy, speechBandEnergy);
    this.presenceEnergy = follow(this.presenceEnergy, presenceEnergy);
  }

  /** A frame that is no speech, however loud. */
  takeGap({ levelDb }: FrameFeatures): void {
    this.#gapPower = follow(this.#gapPower, dbToPower(levelDb));
  }
}

const follow = (known: number, next: number) => (known === UNMEASURED ? next : known + 0.01 * (next - known));
