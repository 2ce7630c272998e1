// How every bench takes a figure, and tells it beside its limit.
import { expect } from "vitest";

/** A figure over its limit fails the test at its end, so that the others are still told. */
export function atMost(what: string, figure: number, limit: number): void {
  console.log(`${what}: ${short(figure)} (at most ${short(limit)})`);
  expect.soft(figure, what).toBeLessThanOrEqual(limit);
}

export function atLeast(what: string, figure: number, limit: number): void {
  console.log(`${what}: ${short(figure)} (at least ${short(limit)})`);
  expect.soft(figure, what).toBeGreaterThanOrEqual(limit);
}

/** One figure as a multiple of the one that it is measured against. */
export function atMostTimes(what: string, [ours, theirs]: [number, number], unit: string, limit: number): void {
  atMost(`${what}, ${short(ours)} / ${short(theirs)} ${unit}`, ours / theirs, limit);
}

/** The medians of two measures. They take turns, so that whatever else the computer does meets both alike. */
export async function inTurns(rounds: number, ours: Measure, theirs: Measure): Promise<[number, number]> {
  const [first, second]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round += 1) {
    first.push(await ours());
    second.push(await theirs());
  }
  return [median(first), median(second)];
}

type Measure = () => Promise<number>;

/** Measures how many milliseconds the work takes. */
export function timed(work: () => Promise<unknown>): Measure {
  return async () => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
}

function short(figure: number): number {
  return Number(figure.toFixed(Math.abs(figure) < 10 ? 2 : 1));
}
