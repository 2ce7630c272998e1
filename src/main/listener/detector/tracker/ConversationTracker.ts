import type { RoomListenerConfig } from "../config.ts";
import type { FrameFeatures } from "../frames/FrameAnalyzer.ts";
import { type Frame, hopMsOf } from "../frames/FrameStream.ts";
import { Background } from "./Background.ts";
import { Beat } from "./Beat.ts";
import { computeEvidence, emptyEvidence, type RoomEvidence } from "./evidence.ts";
import { Modulation } from "./Modulation.ts";
import { OpenUtterance, type Utterance } from "./OpenUtterance.ts";
import { Vetoes } from "./Vetoes.ts";

const UTT_CAPACITY = 512;
/** A frame this close to the floor is the room's own sound. */
const QUIET_MARGIN_DB = 3;

/** One tier: groups frames into utterances, and sums up twice a second how much they sound like a conversation. */
export class ConversationTracker {
  readonly #config: RoomListenerConfig;
  readonly #hangoverFrames: number;
  readonly #background: Background;
  readonly #modulation: Modulation;
  readonly #beat: Beat;
  readonly #vetoes: Vetoes;
  #framesSinceVoiced = Number.POSITIVE_INFINITY;
  /** Loud frames in a row before the present one: the consonants that lead an utterance in. */
  #candidateRun = 0;
  #open: OpenUtterance | null = null;
  /** Oldest first. One that has left the evidence window is forgotten. */
  readonly #utterances: Utterance[] = [];
  #nextEvidenceMs: number;
  #evidence: RoomEvidence;

  constructor(config: RoomListenerConfig) {
    this.#config = config;
    this.#hangoverFrames = Math.round(config.hangoverMs / hopMsOf(config));
    this.#background = new Background(config);
    this.#modulation = new Modulation(config);
    this.#beat = new Beat(config);
    this.#vetoes = new Vetoes(config, this.#beat, this.#background);
    this.#nextEvidenceMs = config.evidenceIntervalMs;
    this.#evidence = emptyEvidence(config.floorInitDbfs);
  }

  /** The latest; a record once given never changes. */
  evidence(): RoomEvidence {
    return this.#evidence;
  }

  recentUtterances(): readonly Utterance[] {
    return this.#utterances;
  }

  processFrame(frame: Frame): void {
    const { index, features } = frame;
    const background = this.#background;
    background.updateFloor(index, features.levelDb);
    const aboveFloorDb = features.levelDb - background.floorDb;

    const candidate = features.levelDb >= this.#config.absMinDbfs && aboveFloorDb >= this.#config.floorMarginDb;
    if (candidate) frame.measurePitch();
    else if (aboveFloorDb < QUIET_MARGIN_DB) background.takeQuiet(features);
    const voiced = candidate && this.#soundsVoiced(features);
    this.#framesSinceVoiced = voiced ? 0 : this.#framesSinceVoiced + 1;
    const speech = candidate && this.#framesSinceVoiced <= this.#hangoverFrames;

    this.#modulation.take(index, Math.max(features.speechBandDb, background.floorDb));
    this.#beat.take(features.melDb, candidate);
    if (speech) this.#takeSpeech(frame, voiced);
    else this.#takeGap(frame);
    this.#candidateRun = candidate ? this.#candidateRun + 1 : 0;
    if (frame.audioTimeMs >= this.#nextEvidenceMs) this.#sumUp(frame.audioTimeMs);
  }

  #soundsVoiced({ aperiodicity, f0Hz, speechBandShare, lowBandShare, flatness }: FrameFeatures): boolean {
    const config = this.#config;
    return (
      aperiodicity <= config.yinThreshold &&
      f0Hz >= config.f0MinHz &&
      f0Hz <= config.f0MaxHz &&
      speechBandShare >= config.minSpeechBandShare &&
      lowBandShare >= config.minLowBandShare &&
      flatness <= config.maxFlatness
    );
  }

  #takeSpeech(frame: Frame, voiced: boolean): void {
    const leadIn = Math.min(this.#candidateRun, this.#hangoverFrames);
    this.#open ??= new OpenUtterance(this.#config, this.#background, frame.index - leadIn);
    this.#open.takeSpeech(frame, voiced, this.#modulation);
    if (this.#open.durationMs >= this.#config.maxUtteranceMs) this.#closeUtterance(this.#open);
  }

  #takeGap({ index, features }: Frame): void {
    this.#background.takeGap(features);
    if (!this.#open) return;
    this.#open.closeRun();
    const gapMs = (index - this.#open.lastSpeechFrame) * hopMsOf(this.#config);
    if (gapMs > this.#config.maxGapMs) this.#closeUtterance(this.#open);
  }

  #closeUtterance(open: OpenUtterance): void {
    this.#open = null;
    if (open.durationMs < this.#config.minUtteranceMs) return;
    if (this.#utterances.push(open.close()) > UTT_CAPACITY) this.#utterances.shift();
  }

  #sumUp(nowMs: number): void {
    const utterances = this.#utterances;
    while (utterances[0] && utterances[0].endMs <= nowMs - this.#config.windowMs) utterances.shift();
    this.#nextEvidenceMs += this.#config.evidenceIntervalMs;
    this.#beat.updateBeat(nowMs);
    const broadcast = this.#vetoes.judge(nowMs, utterances, this.#open);
    this.#evidence = computeEvidence(this.#config, { nowMs, floorDb: this.#background.floorDb, utterances, broadcast });
  }
}
