/*
 * Compares an installed program that has nothing to do with a bare one that has loaded the same
 * dependencies. Both run side by side and settle for the same time before anything is measured, so
 * neither has the younger memory.
 */
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { test } from "vitest";
import { testPractice } from "../../dev/practice/database/testPractice.ts";
import { startProgram } from "../program.ts";
import { MIB, processorMs, residentBytes } from "./figures.ts";
import { atMost, atMostTimes } from "./limits.ts";

/** By then the feeds have been read, the runtime checked and the engine warmed up. */
const SETTLED_MS = 45_000;
/**
 * One percent of this is 600 ms of processor time.
 */
const WATCHED_MS = 60_000;
/** Those that an installed Tarnel has loaded by then. */
const BARE_DEPENDENCIES = "zod mysql2/promise electron-updater js-yaml";

test("at rest it takes at most 1 % of a core, and 1.5 times the memory of a bare program", async () => {
  const settings = { roomListener: { enabled: false } };
  await using program = await startProgram({ installed: true, database: await testPractice(), settings });
  await using bare = await startProgram({ folder: join(import.meta.dirname, "../bare"), env: { BARE_DEPENDENCIES } });
  await Promise.all([program.window("main"), bare.window("main"), program.said(/up to date/, 60_000)]);
  await pause(SETTLED_MS);

  // The counter runs from the start of the process, so only the difference tells of the rest: 300
  // ms more would be 0.5 %.
  const before = processorMs(program.pid);
  await pause(WATCHED_MS);
  atMost("% of a core at rest", (100 * (processorMs(program.pid) - before)) / WATCHED_MS, 1);
  atMostTimes(
    "memory at rest / bare program",
    [residentBytes(program.pid) / MIB, residentBytes(bare.pid) / MIB],
    "MiB",
    1.5,
  );
}, 300_000);
