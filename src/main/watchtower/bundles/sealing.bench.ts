import { createCipheriv, randomBytes } from "node:crypto";
import {
  createReadStream,
  createWriteStream,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { pipeline } from "node:stream/promises";
import { expect, test } from "vitest";
import { testOperator } from "../../../../dev/operator/testOperator.ts";
import { atMostTimes, median } from "../../../../test/cost/limits.ts";
import { sealDirectory } from "./sealDirectory.ts";

testOperator();
const MIB = 1024 * 1024;
const home = mkdtempSync(join(tmpdir(), "sealing-"));
const folder = join(home, "run");
const output = join(home, "bundle");
mkdirSync(folder);
for (let n = 0; n < 100; n += 1) writeFileSync(join(folder, `screen-${n}.png`), randomBytes(MIB), { flush: true });
writeFileSync(join(folder, "recording.webm"), randomBytes(100 * MIB), { flush: true });

async function seal(): Promise<void> {
  expect(await sealDirectory(folder, output)).toMatchObject({ files: 101, plaintextBytes: 200 * MIB });
}

function bareStream(): Promise<void> {
  async function* pieces() {
    for (const name of readdirSync(folder)) yield* createReadStream(join(folder, name), { highWaterMark: MIB });
  }
  return pipeline(pieces, createCipheriv("aes-256-gcm", randomBytes(32), randomBytes(12)), createWriteStream(output));
}

/** How long the work took, and the longest that it kept everything else waiting. */
async function measure(work: () => Promise<void>): Promise<{ ms: number; pauseMs: number }> {
  rmSync(output, { force: true });
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const start = performance.now();
  await work();
  delays.disable();
  return { ms: performance.now() - start, pauseMs: delays.max / 1e6 };
}

test("sealing 200 MiB costs at most 1.5 times a bare stream, and holds nobody up", async () => {
  const rounds = [];
  for (let round = 0; round < 7; round += 1)
    rounds.push({ sealed: await measure(seal), bare: await measure(bareStream) });
  const sealMs = median(rounds.map(({ sealed }) => sealed.ms));
  const pauseMs = median(rounds.map(({ sealed }) => sealed.pauseMs));
  atMostTimes("seal / bare stream", [sealMs, median(rounds.map(({ bare }) => bare.ms))], "ms", 1.5);
  atMostTimes("its longest pause / seal", [pauseMs, sealMs], "ms", 0.1);
}, 180_000);
