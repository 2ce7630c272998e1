// Every tuning number of the detector. Levels are decibels of power; times before "The decision" are of sound heard.

const STRICT = {
  // Frames. The capture page delivers this rate and no other.
  sampleRate: 16_000,
  frameSize: 512,
  hopSize: 256,
  pitchFrameSize: 768,

  // What is loud enough to be looked at.
  absMinDbfs: -55,
  floorMarginDb: 6,
  floorPercentile: 0.1,
  floorTimeConstantMs: 60_000,
  floorInitDbfs: -70,

  // The spectrum.
  speechBandLowHz: 300,
  speechBandHighHz: 3400,
  presenceLowHz: 2000,
  presenceHighHz: 4000,
  melBands: 20,
  melLowHz: 100,
  melHighHz: 7600,

  // What counts as a voice.
  f0MinHz: 60,
  f0MaxHz: 400,
  yinThreshold: 0.3,
  minSpeechBandShare: 0.2,
  minLowBandShare: 0.25,
  maxFlatness: 0.4,
  hangoverMs: 160,

  // The rise and fall of syllables.
  modulationWindowMs: 1024,
  modulationLowHz: 2,
  modulationHighHz: 8,

  // Utterances, and which of them are speech in this room.
  minUtteranceMs: 250,
  maxGapMs: 300,
  maxUtteranceMs: 10_000,
  minVoicedFraction: 0.3,
  minModulationShare: 0.35,
  minModulationDepthDb: 3,
  nearFieldMarginDb: 10,
  minPresenceDb: -32,
  speakerF0Quantile: 0.35,
  timbreCoeffs: 8,

  // What a conversation looks like.
  windowMs: 120_000,
  minObservedMs: 15_000,
  evidenceIntervalMs: 500,
  speechRatioLow: 0.2,
  speechRatioHigh: 0.8,
  speechRatioRamp: 0.12,
  minUtterances: 5,
  dialogueGapMinMs: 300,
  dialogueGapMaxMs: 2000,
  minDialogueGaps: 3,
  speakerMinUtteranceMs: 400,
  oneVoiceFactor: 0.75,

  // Telling two voices apart.
  f0UnitOctaves: 0.08,
  timbreUnitDb: 6,
  separationMin: 2.3,
  separationSmallSampleK: 22,
  separationRamp: 1.5,
  minorityShareMin: 0.06,
  minorityShareGood: 0.18,
  minorityUtterancesGood: 3,
  alternationsGood: 4,

  // Radio, singing and music.
  broadcastSpeechRatio: 0.79,
  broadcastMinObservedMs: 60_000,
  broadcastSustainMs: 30_000,
  broadcastPauseWindowMs: 60_000,
  broadcastPauseVoiceRatio: 0.75,
  broadcastMaxPauseMs: 1000,
  singingVoicedRunMs: 400,
  singingMinUtterances: 4,
  beatWindowMs: 6144,
  beatMinBpm: 60,
  beatMaxBpm: 200,
  beatStrengthMin: 0.35,
  musicSustainShare: 0.6,
  musicWindowMs: 30_000,
  musicForegroundMarginDb: 12,
  conservativeHoldMs: 600_000,

  // The decision, on the wall clock.
  holdThreshold: 0.6,
  conservativeThresholdBoost: 0.1,
  conservativeDurationFactor: 1.5,
  patientOpenThresholdRelief: 0.05,
  scheduledThresholdRelief: 0.05,
  graceMs: 15_000,
  basePromptMs: 30_000,
  noScheduleExtraMs: 60_000,
  patientOpenReliefMs: 20_000,
  oneVoiceExtraMs: 0,
  dismissalFactor: 0.5,
  minPromptMs: 30_000,
  promptTimeoutMs: 60_000,
  endCooldownMs: 180_000,
  notAVisitSnoozeMs: 1_800_000,
  remindLaterSnoozeMs: 300_000,
  repromptCooldownMs: 120_000,
};

/** The loose tier also takes muffled and distant voices. In return it must hold longer, and may ask seldom. */
const LOOSE = {
  floorMarginDb: 2,
  minVoicedFraction: 0.12,
  minModulationDepthDb: 0.7,
  nearFieldMarginDb: 0,
  minPresenceDb: -100,
  oneVoiceFactor: 0.9,
  extraHoldMs: 15_000,
  minIntervalMs: 600_000,
};

export type RoomListenerConfig = Readonly<typeof STRICT & { loose: Readonly<typeof LOOSE> }>;
type ConfigOverrides = Partial<typeof STRICT> & { loose?: Partial<typeof LOOSE> };

export const DEFAULT_ROOM_LISTENER_CONFIG = createRoomListenerConfig();

export function createRoomListenerConfig(overrides?: ConfigOverrides | null): RoomListenerConfig {
  const config = { ...mergeNumbers(STRICT, overrides), loose: Object.freeze(mergeNumbers(LOOSE, overrides?.loose)) };
  const { frameSize, hopSize, pitchFrameSize } = config;
  if (!Number.isInteger(frameSize) || !Number.isInteger(Math.log2(frameSize)))
    throw new Error("room-listener: frameSize must be a power of two");
  if (hopSize <= 0 || hopSize > frameSize) throw new Error("room-listener: hopSize must be in (0, frameSize]");
  if (pitchFrameSize < frameSize || pitchFrameSize % 2 !== 0)
    throw new Error("room-listener: pitchFrameSize must be even and >= frameSize");
  return Object.freeze(config);
}

export function looseTierConfig(strict: RoomListenerConfig): RoomListenerConfig {
  return createRoomListenerConfig({ ...strict, ...strict.loose });
}

/** Only finite numbers, and only under keys that the defaults have. */
function mergeNumbers<T extends Record<string, number>>(defaults: T, overrides?: Record<string, unknown> | null): T {
  const chosen = (key: string) => (Number.isFinite(overrides?.[key]) ? overrides?.[key] : defaults[key]);
  return Object.fromEntries(Object.keys(defaults).map((key) => [key, chosen(key)])) as T;
}
