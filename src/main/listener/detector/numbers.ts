// The arithmetic that the detector's stages share.
import { clamp } from "../../../shared/clamp.ts";

/** Keeps a logarithm finite: digital silence reads -120 dB. */
export const EPS = 1e-12;

export const powerToDb = (power: number) => 10 * Math.log10(power + EPS);
export const dbToPower = (db: number) => 10 ** (db / 10);

/** 0 up to `low`, 1 from `high`, a straight line between. */
export function ramp(value: number, low: number, high: number): number {
  if (!(value > low)) return 0;
  return value >= high ? 1 : (value - low) / (high - low);
}

/** Sorts the list in place; 0 for an empty one. */
export function median(values: number[]): number {
  if (values.length === 0) return 0;
  values.sort((a, b) => a - b);
  return (values[(values.length - 1) >> 1]! + values[values.length >> 1]!) / 2;
}

export function percentileSorted(ascending: number[], share: number): number {
  return ascending[Math.round(clamp(share, 0, 1) * (ascending.length - 1))] ?? 0;
}

export function table(length: number, at: (index: number) => number): Float64Array {
  return Float64Array.from({ length }, (_, index) => at(index));
}

export function hannWindow(length: number): Float64Array {
  return table(length, (i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / length));
}

export function sumOfSquares(values: Float64Array | Float32Array): number {
  let sum = 0;
  for (let i = 0; i < values.length; i += 1) sum += values[i]! * values[i]!;
  return sum;
}
