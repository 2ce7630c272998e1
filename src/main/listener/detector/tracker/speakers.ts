// Whether two voices take turns: the utterances are split in two by pitch and timbre, and the split is judged.
import type { RoomListenerConfig } from "../config.ts";
import { ramp } from "../numbers.ts";
import type { Utterance } from "./OpenUtterance.ts";

export interface SpeakerEvidence {
  /** What the quieter of the two says: its share of the time, and its utterances. */
  minorityShare: number;
  minorityUtterances: number;
  /** How far the two lie apart, in their own spreads. */
  separation: number;
  alternations: number;
  /** From 0, one voice, to 1. */
  score: number;
}

const MIN_POINTS = 4;
const MAX_PASSES = 12;
/** One long monologue must not outweigh all the answers. */
const MAX_WEIGHT_MS = 4000;
/** Keeps two tight groups from looking endlessly far apart. */
const VARIANCE_FLOOR = 0.25;

type Voice = Pick<Utterance, "speakerF0Hz" | "medianF0Hz" | "timbre" | "durationMs">;

interface Point {
  features: number[];
  weight: number;
}

export function emptySpeakerEvidence(): SpeakerEvidence {
  return { minorityShare: 0, minorityUtterances: 0, separation: 0, alternations: 0, score: 0 };
}

/** The utterances come oldest first. */
export function clusterSpeakers(config: RoomListenerConfig, utterances: readonly Voice[]): SpeakerEvidence {
  if (utterances.length < MIN_POINTS) return emptySpeakerEvidence();
  const points = utterances.map((utterance) => pointOf(config, utterance));
  const inSecond = splitInTwo(points);
  if (!inSecond) return emptySpeakerEvidence();

  const [first, second] = groupsOf(points, inSecond);
  const minority = weightOf(first) <= weightOf(second) ? first : second;
  const minorityShare = weightOf(minority) / weightOf(points);
  const separation = separationOf(first, second);
  const alternations = inSecond.filter((label, i) => i > 0 && label !== inSecond[i - 1]).length;
  // A few points of one voice fall into two groups by chance.
  const leastSeparation = config.separationMin + config.separationSmallSampleK / points.length;
  const score = Math.min(
    ramp(separation, leastSeparation, leastSeparation + config.separationRamp),
    ramp(minorityShare, config.minorityShareMin, config.minorityShareGood),
    ramp(minority.length, 1, config.minorityUtterancesGood),
    ramp(alternations, 1, config.alternationsGood),
  );
  return { minorityShare, minorityUtterances: minority.length, separation, alternations, score };
}

function pointOf({ f0UnitOctaves, timbreUnitDb }: RoomListenerConfig, voice: Voice): Point {
  const pitch = Math.log2(Math.max(1, voice.speakerF0Hz || voice.medianF0Hz)) / f0UnitOctaves;
  return {
    features: [pitch, ...voice.timbre.map((db) => db / timbreUnitDb)],
    weight: Math.min(voice.durationMs, MAX_WEIGHT_MS),
  };
}

/** Two-means, from the two points that lie furthest out. For each point, whether it is in the second group. */
function splitInTwo(points: Point[]): boolean[] | null {
  let firstCentre = furthestFrom(centreOf(points), points);
  let secondCentre = furthestFrom(firstCentre, points);
  let inSecond: boolean[] = [];
  for (let pass = 0; pass < MAX_PASSES; pass += 1) {
    const before = inSecond;
    inSecond = points.map(({ features }) => distance2(features, secondCentre) < distance2(features, firstCentre));
    if (inSecond.every((label, i) => label === before[i])) break;
    const [first, second] = groupsOf(points, inSecond);
    if (first.length === 0 || second.length === 0) return null;
    firstCentre = centreOf(first);
    secondCentre = centreOf(second);
  }
  return inSecond;
}

/** The distance between the two centres, against the groups' spread along the line that joins them. */
function separationOf(first: Point[], second: Point[]): number {
  const [from, to] = [centreOf(first), centreOf(second)];
  const length = Math.sqrt(distance2(from, to));
  if (length <= 1e-9) return 0;
  const variance = (group: Point[], centre: number[]) => {
    const along = ({ features }: Point) =>
      features.reduce((sum, value, i) => sum + (value - centre[i]!) * (to[i]! - from[i]!), 0) / length;
    return group.reduce((sum, point) => sum + point.weight * along(point) ** 2, 0) / weightOf(group);
  };
  return length / Math.sqrt((variance(first, from) + variance(second, to)) / 2 + VARIANCE_FLOOR);
}

function groupsOf(points: Point[], inSecond: boolean[]): [Point[], Point[]] {
  return [points.filter((_, i) => !inSecond[i]), points.filter((_, i) => inSecond[i])];
}

function centreOf(points: Point[]): number[] {
  const total = weightOf(points);
  return points[0]!.features.map((_, i) => points.reduce((sum, p) => sum + p.weight * p.features[i]!, 0) / total);
}

function furthestFrom(place: number[], points: Point[]): number[] {
  const further = (a: Point, b: Point) => (distance2(b.features, place) > distance2(a.features, place) ? b : a);
  return points.reduce(further).features;
}

const weightOf = (points: Point[]) => points.reduce((sum, { weight }) => sum + weight, 0);

function distance2(a: number[], b: number[]): number {
  let sum = 0;
  for (let i = 0; i < a.length; i += 1) sum += (a[i]! - b[i]!) ** 2;
  return sum;
}
