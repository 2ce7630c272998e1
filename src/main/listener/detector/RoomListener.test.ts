// Real sound, straight into the detector and faster than it would play.
import { expect, test } from "vitest";
import { buzz, inRoom, pause, SAMPLE_RATE, SOUNDS, tone } from "../../../../dev/practice/sound/sounds.ts";
import { DEFAULT_ROOM_LISTENER_CONFIG as config, createRoomListenerConfig, looseTierConfig } from "./config.ts";
import { defaultRoomContext } from "./decision/context.ts";
import { createFrameFeatures, FrameAnalyzer } from "./frames/FrameAnalyzer.ts";
import { FrameStream } from "./frames/FrameStream.ts";
import { RoomListener } from "./RoomListener.ts";
import { ConversationTracker } from "./tracker/ConversationTracker.ts";
import { clusterSpeakers } from "./tracker/speakers.ts";

const visit = SOUNDS.visit();

/** Plays the sound in a loop until the detector speaks up, for three minutes at most. */
function listenTo(sound: Float32Array) {
  const listener = new RoomListener();
  const length = Math.floor(sound.length / SAMPLE_RATE);
  for (let second = 1; ; second += 1) {
    const from = ((second - 1) % length) * SAMPLE_RATE;
    listener.push(sound.subarray(from, from + SAMPLE_RATE));
    const event = listener.update(second * 1000, defaultRoomContext());
    if (event || second === 180) return { second, tier: event?.tier, ...listener.evidence() };
  }
}

test.for([
  ["two voices", () => visit],
  ["two voices so loud that they clip", () => visit.map((sample) => Math.max(-1, Math.min(1, 30 * sample)))],
] as const)("%s reach a prompt within a minute", ([, sound]) => {
  const heard = listenTo(sound());
  expect(heard).toMatchObject({ tier: "strict", score: 1, reasons: ["conversation"] });
  expect(heard.second).toBeGreaterThanOrEqual(45);
  expect(heard.second).toBeLessThan(60);
});

test("voices through a wall, or barely above the room's noise, reach only the loose tier", () => {
  const muffled = (sound: Float32Array, level = 0) => sound.map((sample) => (level += 0.12 * (sample - level)));
  expect(listenTo(muffled(muffled(muffled(visit))))).toMatchObject({ tier: "loose", score: 0, reasons: ["far_only"] });
  const noise = inRoom([new Float32Array(visit.length)]).reverse();
  const heard = listenTo(visit.map((sample, i) => 0.3 * sample + 10 * noise[i]!));
  expect(heard).toMatchObject({ tier: "loose", score: 0 });
});

test("music that plays well below the voices doesn't drown a visit", () => {
  const cymbal = tone(visit.length / SAMPLE_RATE, (t) => 0.06 * Math.exp(-60 * (t % 0.5)) * Math.sin(1e7 * t * t));
  expect(listenTo(visit.map((sample, i) => sample + cymbal[i]!))).toMatchObject({ tier: "strict", score: 1 });
});

test.for([
  ["one voice without pauses", SOUNDS.radio, "broadcast_speech"],
  ["a beat", SOUNDS.beat, "music"],
  ["a hum", SOUNDS.hum, "singing"],
  ["silence", SOUNDS.silence, "quiet"],
  ["a visit too quiet to hear", () => visit.map((sample) => sample / 100), "quiet"],
  ["samples that are no numbers", () => pause(1).fill(Number.NaN), "quiet"],
] as const)("%s reaches none", ([, sound, reason]) => {
  expect(listenTo(sound())).toMatchObject({ tier: undefined, score: 0, reasons: expect.arrayContaining([reason]) });
});

test("a frame's level, bands and pitch are measured true", () => {
  const analyzer = new FrameAnalyzer(config);
  const measure = (wave: (second: number) => number) => {
    const [frame, features] = [tone(0.048, wave), createFrameFeatures(config.melBands)];
    analyzer.analyzeSpectrum(frame.subarray(-512), features);
    analyzer.analyzePitch(frame, features);
    return features;
  };
  const sine = (hz: number) => measure((t) => Math.sin(2 * Math.PI * hz * t));
  expect(sine(1000)).toMatchObject({
    levelDb: expect.closeTo(-3.01),
    speechBandEnergy: expect.closeTo(0.5),
    lowBandShare: expect.closeTo(0.83),
    flatness: expect.closeTo(0),
  });
  expect(sine(200).speechBandShare).toBeCloseTo(0);
  expect(sine(500).f0Hz).toBeCloseTo(250, 0);
  for (const hz of [100, 150, 200, 300]) expect(measure((t) => buzz(t, hz)).f0Hz).toBeCloseTo(hz, 0);
  expect(measure(() => 0)).toMatchObject({ levelDb: -120, flatness: expect.closeTo(1), f0Hz: 0, aperiodicity: 1 });
});

test("a short sound is dropped, a short pause is bridged, and ten seconds are the longest utterance", () => {
  const tracker = new ConversationTracker(config);
  const voice = (seconds: number) => tone(seconds, (t) => 0.2 * buzz(t, 180));
  const sound = [pause(30), voice(0.15), pause(1), voice(1), pause(0.25), voice(1), pause(0.4), voice(12), pause(1)];
  new FrameStream(config, (frame) => tracker.processFrame(frame)).push(inRoom(sound));
  const seconds = tracker.recentUtterances().map(({ durationMs }) => durationMs / 1000);
  expect(seconds).toEqual([expect.closeTo(2.27, 1), 10, expect.closeTo(2.2, 0)]);
});

test.for([
  ["ABABABABAB", 1],
  ["AAAAABBBBB", 0],
  ["AAAABBBAAA", 1 / 3],
  ["AAAAAAAAAA", 0],
  ["ABA", 0],
] as const)("the turns %s score %d for two voices", ([turns, score]) => {
  const voice = (hz: number) => ({ speakerF0Hz: hz, medianF0Hz: hz, timbre: [0], durationMs: 1000 });
  const voices = [...turns].map((who) => voice(who === "A" ? 110 : 220));
  expect(clusterSpeakers(config, voices).score).toBeCloseTo(score);
});

test("a configuration takes finite numbers for its own keys, and refuses frames that can't be cut", () => {
  expect(createRoomListenerConfig({ hopSize: Number.NaN, unknown: 1 } as object)).toEqual(config);
  expect(looseTierConfig(config)).toMatchObject({ floorMarginDb: 2, oneVoiceFactor: 0.9, graceMs: 15_000 });
  for (const wrong of [
    { frameSize: 500 },
    { hopSize: 513 },
    { pitchFrameSize: 769 },
    { f0MinHz: 20 },
    { beatMinBpm: 20 },
  ])
    expect(() => new RoomListener(createRoomListenerConfig(wrong))).toThrow(Object.keys(wrong)[0]);
});
