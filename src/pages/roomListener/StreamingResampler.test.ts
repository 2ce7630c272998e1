import { expect, test } from "vitest";
import { ChunkAccumulator } from "./ChunkAccumulator.ts";
import { StreamingResampler } from "./StreamingResampler.ts";

const sine = (hz: number, rate: number, index: number) => Math.sin((2 * Math.PI * hz * index) / rate);

/** One second of a tone, through the page's own road: blocks, the resampler, chunks. */
function captured(hz: number, rate: number): number[] {
  const sound = Float32Array.from({ length: rate }, (_, i) => sine(hz, rate, i));
  const [resampler, accumulator] = [new StreamingResampler(rate), new ChunkAccumulator(1600)];
  const chunks: Float32Array[] = [];
  for (let at = 0; at < rate; at += 2048)
    chunks.push(...accumulator.push(resampler.process(sound.subarray(at, at + 2048))));
  expect(new Set(chunks.map(({ length }) => length))).toEqual(new Set([1600]));
  expect(chunks.length).toBeGreaterThanOrEqual(9);
  return chunks.flatMap((chunk) => [...chunk]);
}

/** Without the first samples, which see the silence before the start. */
const peak = (samples: number[]) => Math.max(...samples.slice(50).map(Math.abs));

test.for([48_000, 44_100, 16_000, 8000])("a tone taken at %d Hz keeps its pitch and level, without a seam", (rate) => {
  expect(peak(captured(440, rate).map((sample, i) => sample - sine(440, 16_000, i)))).toBeLessThan(0.001);
});

test("what is too high for the new rate doesn't come back as a lower tone", () => {
  expect(peak(captured(13_000, 48_000))).toBeLessThan(0.001);
});
