// How much the last two minutes sound like a conversation, and what holds the score down.
import type { RoomListenerConfig } from "../config.ts";
import { ramp } from "../numbers.ts";
import type { Utterance } from "./OpenUtterance.ts";
import { clusterSpeakers, emptySpeakerEvidence, type SpeakerEvidence } from "./speakers.ts";
import { type BroadcastEvidence, isBroadcast, spokenSince } from "./Vetoes.ts";

export interface RoomEvidence {
  observedMs: number;
  floorDb: number;
  /**
   * Share of the observed time taken by speech in this room; far voices and other sounds are left
   * out.
   */
  speechRatio: number;
  /** Those that are speech in this room. */
  utterances: number;
  /** Pauses as long as those between a question and its answer. */
  dialogueGaps: number;
  farUtterances: number;
  speakers: SpeakerEvidence;
  broadcast: BroadcastEvidence;
  /**
   * How well the amount, number and spacing of utterances fit a conversation, before speakers and
   * vetoes are weighed.
   */
  activityScore: number;
  /** From 0 to 1. */
  score: number;
  /**
   * The names of the flags that are set, or "conversation" alone when there are none.
   */
  reasons: string[];
}

export function emptyEvidence(floorDb = -70): RoomEvidence {
  return {
    observedMs: 0,
    floorDb,
    speechRatio: 0,
    utterances: 0,
    dialogueGaps: 0,
    farUtterances: 0,
    speakers: emptySpeakerEvidence(),
    broadcast: { speech: false, singing: false, music: false, conservative: false },
    activityScore: 0,
    score: 0,
    reasons: ["warming_up"],
  };
}

interface Heard {
  nowMs: number;
  floorDb: number;
  /** Those that end within the window, oldest first. */
  utterances: readonly Utterance[];
  broadcast: BroadcastEvidence;
}

export function computeEvidence(config: RoomListenerConfig, heard: Heard): RoomEvidence {
  const { nowMs, floorDb, utterances, broadcast } = heard;
  const { speechRatioLow, speechRatioHigh, speechRatioRamp, minUtterances, minDialogueGaps, oneVoiceFactor } = config;
  const speech = utterances.filter(({ kind }) => kind === "speech");
  const farUtterances = utterances.filter(({ kind }) => kind === "far").length;
  const observedMs = Math.min(config.windowMs, nowMs);
  // Early on the divisor is the time since the start: with a window of 120 seconds, 30 seconds of
  // speech in the first 60 make a half, not a quarter.
  const speechRatio = spokenSince(nowMs - config.windowMs, speech) / observedMs;
  const dialogueGaps = countDialogueGaps(config, speech);
  const speakers = clusterSpeakers(
    config,
    speech.filter(({ durationMs, voicedFrames }) => durationMs >= config.speakerMinUtteranceMs && voicedFrames >= 5),
  );

  const warm = nowMs >= config.minObservedMs;
  // The weakest of the four decides, so plenty of talk can't make up for missing pauses. The
  // second turns its ramp round, because too much speech counts against a conversation as well.
  const activity = Math.min(
    ramp(speechRatio, speechRatioLow - speechRatioRamp, speechRatioLow),
    1 - ramp(speechRatio, speechRatioHigh, speechRatioHigh + speechRatioRamp),
    ramp(speech.length, minUtterances / 2, minUtterances),
    ramp(dialogueGaps, minDialogueGaps / 2, minDialogueGaps),
  );
  const activityScore = warm ? activity : 0;
  // A single voice lowers the score but doesn't veto it: with a oneVoiceFactor of 0.5, a speaker
  // score of 0 gives 0.5, and one of 0.4 gives 0.7.
  const speakerFactor = oneVoiceFactor + (1 - oneVoiceFactor) * speakers.score;

  const spoken = speech.length > 0;
  // Without speech the flags that measure it stay unset, so an empty room reads as quiet and not
  // as a list of shortages. Several can be set at once.
  const reasons = namesOf({
    warming_up: !warm,
    far_only: !spoken && farUtterances > 0,
    quiet: !spoken && farUtterances === 0,
    speech_ratio_low: spoken && speechRatio < speechRatioLow,
    speech_ratio_high: spoken && speechRatio > speechRatioHigh,
    few_utterances: spoken && speech.length < minUtterances,
    few_dialogue_gaps: spoken && dialogueGaps < minDialogueGaps,
    one_voice: spoken && speakers.score < 0.5,
    mostly_far: spoken && farUtterances > speech.length,
    broadcast_speech: broadcast.speech,
    singing: broadcast.singing,
    music: broadcast.music,
    conservative: broadcast.conservative,
  });
  // A broadcast sets the score to 0 but leaves activityScore as it was; the conservative flag
  // alone lowers neither here.
  return {
    observedMs,
    floorDb,
    speechRatio,
    utterances: speech.length,
    dialogueGaps,
    farUtterances,
    speakers,
    broadcast,
    activityScore,
    score: isBroadcast(broadcast) ? 0 : activityScore * speakerFactor,
    reasons: reasons.length > 0 ? reasons : ["conversation"],
  };
}

/** The names of the flags that are set, in their order. */
export function namesOf(flags: Record<string, boolean>): string[] {
  return Object.keys(flags).filter((name) => flags[name]);
}

function countDialogueGaps({ dialogueGapMinMs, dialogueGapMaxMs }: RoomListenerConfig, speech: Utterance[]): number {
  // Dropping the first shifts the index by one, so each start meets the end before it: an end at
  // 4000 and a start at 4600 give 600. A far voice in between doesn't split the gap.
  const gaps = speech.slice(1).map(({ startMs }, i) => startMs - speech[i]!.endMs);
  return gaps.filter((gapMs) => gapMs >= dialogueGapMinMs && gapMs <= dialogueGapMaxMs).length;
}
