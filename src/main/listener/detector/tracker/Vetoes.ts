/*
 * Decides from finished utterances, the one still open and the beat analyses whether a broadcast
 * is playing. Separate verdicts on speech, singing and music are taken at each call of judge, and
 * one that holds also renews a cautious period that runs on after it. Two moments are remembered
 * between calls: since when voice has been dense, and until when caution lasts. Both are compared
 * with the time passed in, so calls must come in order of time.
 */
import type { RoomListenerConfig } from "../config.ts";
import { frameTimeMs } from "../frames/FrameStream.ts";
import { median } from "../numbers.ts";
import type { Background } from "./Background.ts";
import type { Beat } from "./Beat.ts";
import type { OpenUtterance, Utterance } from "./OpenUtterance.ts";

export interface BroadcastEvidence {
  /** Voice too dense or too unbroken for a conversation. */
  speech: boolean;
  singing: boolean;
  music: boolean;
  /** One of the three held a short while ago. */
  conservative: boolean;
}

export const isBroadcast = ({ speech, singing, music }: BroadcastEvidence) => speech || singing || music;

/** How much time these utterances fill after a moment. */
export function spokenSince(fromMs: number, utterances: readonly Utterance[]): number {
  // Clips each at the moment: from 1000, one that runs from 500 to 1500 adds 500. Overlapping ones
  // would count twice.
  return utterances.reduce((sum, { startMs, endMs }) => sum + Math.max(0, endMs - Math.max(startMs, fromMs)), 0);
}

/** Tells the waiting room's radio from people. */
export class Vetoes {
  readonly #config: RoomListenerConfig;
  readonly #beat: Beat;
  readonly #background: Background;
  #denseSinceMs: number | null = null;
  #conservativeUntilMs = -1;

  constructor(config: RoomListenerConfig, beat: Beat, background: Background) {
    this.#config = config;
    this.#beat = beat;
    this.#background = background;
  }

  judge(nowMs: number, utterances: readonly Utterance[], open: OpenUtterance | null): BroadcastEvidence {
    const voices = utterances.filter(({ kind }) => kind !== "other");
    const speaking = open && open.voicedFraction >= this.#config.minVoicedFraction ? open : null;
    // The density test stands first because it must run on each call to keep its start time; the
    // other is skipped when it holds.
    const speech = this.#staysDense(nowMs, voices, speaking) || this.#isNonStop(nowMs, voices, speaking);
    const singing = this.#isSinging(utterances);
    const music = this.#isMusic(utterances);
    if (speech || singing || music) this.#conservativeUntilMs = nowMs + this.#config.conservativeHoldMs;
    return { speech, singing, music, conservative: this.#conservativeUntilMs > nowMs };
  }

  #staysDense(nowMs: number, voices: Utterance[], speaking: OpenUtterance | null): boolean {
    const { windowMs, broadcastMinObservedMs, broadcastSpeechRatio, broadcastSustainMs } = this.#config;
    const observedMs = Math.min(windowMs, nowMs);
    const voiceMs = spokenSince(nowMs - windowMs, voices) + (speaking?.durationMs ?? 0);
    const dense = observedMs >= broadcastMinObservedMs && voiceMs / observedMs >= broadcastSpeechRatio;
    // Keeps the first dense moment; a single call that isn't dense starts the wait over.
    this.#denseSinceMs = dense ? (this.#denseSinceMs ?? nowMs) : null;
    return this.#denseSinceMs !== null && nowMs - this.#denseSinceMs >= broadcastSustainMs;
  }

  #isNonStop(nowMs: number, voices: Utterance[], speaking: OpenUtterance | null): boolean {
    const { broadcastPauseWindowMs, broadcastPauseVoiceRatio, broadcastMaxPauseMs } = this.#config;
    const fromMs = nowMs - broadcastPauseWindowMs;
    if (fromMs < 0) return false;
    // Silence at the window's start counts as a pause too. With a window from 10000 and voices at
    // 9000 to 12000 and 12500 to 20000, the longest pause so far is 500. A voice that began before
    // the window gives a negative pause, which the maximum drops.
    let lastEndMs = fromMs;
    let maxPauseMs = 0;
    for (const { startMs, endMs } of voices) {
      maxPauseMs = Math.max(maxPauseMs, startMs - lastEndMs);
      lastEndMs = Math.max(lastEndMs, endMs);
    }
    // The last pause runs up to the open utterance, or to now if nobody is speaking.
    maxPauseMs = Math.max(maxPauseMs, (speaking ? frameTimeMs(this.#config, speaking.startFrame) : nowMs) - lastEndMs);
    const voiceMs = spokenSince(fromMs, voices) + (speaking?.durationMs ?? 0);
    return voiceMs / broadcastPauseWindowMs >= broadcastPauseVoiceRatio && maxPauseMs < broadcastMaxPauseMs;
  }

  #isSinging(utterances: readonly Utterance[]): boolean {
    const { minVoicedFraction, singingMinUtterances, singingVoicedRunMs } = this.#config;
    const runs = utterances
      .filter(({ voicedFraction, medianVoicedRunMs }) => voicedFraction >= minVoicedFraction && medianVoicedRunMs > 0)
      .map(({ medianVoicedRunMs }) => medianVoicedRunMs);
    return runs.length >= singingMinUtterances && median(runs) > singingVoicedRunMs;
  }

  /** People who talk well above the music are still a conversation. */
  #isMusic(utterances: readonly Utterance[]): boolean {
    const { evidenceIntervalMs, musicWindowMs, musicSustainShare, musicForegroundMarginDb } = this.#config;
    const { analyses } = this.#beat;
    // Waits for half a window of analyses, which also keeps an empty list out of the division
    // below.
    if (analyses.length * evidenceIntervalMs < musicWindowMs / 2) return false;
    if (analyses.filter(({ found }) => found).length / analyses.length < musicSustainShare) return false;
    const levels = utterances.filter(({ kind }) => kind === "speech").map(({ levelDb }) => levelDb);
    // With fewer than three utterances of speech there is no level to compare, and the beat alone
    // decides.
    return levels.length < 3 || median(levels) - this.#background.gapDb < musicForegroundMarginDb;
  }
}
