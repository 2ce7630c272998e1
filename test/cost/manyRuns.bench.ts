/*
 * Puts one running program through the same round of eight runs again and again, some of which are
 * meant to fail, crash or be stopped. The order within a round is fixed, so a count is taken right
 * after the stopped sync. What the program holds at rest after run 40 is the measure for what it
 * holds after run 200, so the cost of loading and warming up stays out of the comparison.
 */
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Program, startProgram } from "../program.ts";
import { actUntil, everythingIsBack } from "../support/onScreen.ts";
import type { Census } from "./census.ts";
import { handleCount, MIB } from "./figures.ts";
import { atMost, atMostTimes } from "./limits.ts";
import { ESC, engineIs, heldSync, ON_SCREEN, onSmallScreen, runTask } from "./runs.ts";

/**
 * This and the warm-up must be multiples of the mix's length: with eight kinds, 40 is 5 rounds and
 * 200 is 25. Otherwise a count is skipped and the test throws.
 */
const RUNS = 200;
/** By then every kind of run has been loaded and compiled. */
const WARM_AFTER = 40;
/** For the last run's seal, and for connections that are kept open a while. */
const CALM_MS = 10_000;
const patient = "Amélie Tremblay";

/** Each answers whether it went as it should. */
const MIX: ((program: Program) => Promise<boolean>)[] = [
  async (program) => (await runTask(program, "find-overdue")).success,
  async (program) => (await runTask(program, "read-chart", { patient })).success,
  async (program) => (await runTask(program, "write-note", { patient, note: "Called.", allowWrite: true })).success,
  async (program) => {
    engineIs(program, { fails: { reason: "The window did not open." } });
    return !(await runTask(program, "open-patient", { patient })).success;
  },
  async (program) => {
    engineIs(program, { patientsFirst: 1 });
    const page = await program.page("main");
    // Without this, a list kept from an earlier round could answer in place of a run.
    await page.evaluate(() => window.corvaneTarnel.clearAllAdapterCaches());
    return (await page.evaluate((id) => window.corvaneTarnel.listPatients(id), ON_SCREEN)).length > 0;
  },
  async (program) => {
    engineIs(program, { trouble: "crashes at once" });
    return !(await runTask(program, "claim-status")).success;
  },
  async (program) => {
    const page = await program.page("main");
    return (await page.evaluate((id) => window.corvaneTarnel.readAvailability(id), ON_SCREEN)).success;
  },
  async (program) => {
    // Not awaited here: the engine holds until it is stopped, so the key press below would never
    // be reached.
    const run = heldSync(program);
    await program.said(/\[practice\] holding/);
    await actUntil(program, ESC, () => program.engines().length === 0);
    return (await run).cancelled === true;
  },
];

test(`over ${RUNS} mixed runs its memory, handles and timers stay flat`, async () => {
  const shell = [join(import.meta.dirname, "../../dev/electron/dist/electron"), "--import", "./test/cost/census.ts"];
  // The allocator gives back only what is free in its first arena.
  const env = { MALLOC_ARENA_MAX: "1" };
  await using program = await onSmallScreen(await startProgram({ installed: true, shell, env }));
  const counts = [];
  for (let runs = MIX.length; runs <= RUNS; runs += MIX.length) {
    for (const run of MIX) {
      // Replaces the wishes of the run before, such as a crash, and empties the output, so a
      // failure shows this run's lines alone.
      engineIs(program);
      expect(await run(program), program.output).toBe(true);
    }
    if (runs === WARM_AFTER || runs === RUNS) counts.push(await countAtRest(program));
  }
  const [first, last] = counts;
  if (!first || !last) throw new Error("The mix must fit both numbers of runs.");
  for (const what of ["heap", "buffers", "resident"] as const) {
    // At 200 MiB after run 40, up to 210 MiB passes after run 200.
    const [late, early] = [last.memory[what] / MIB, first.memory[what] / MIB];
    atMostTimes(`${what} after run ${RUNS} / after run ${WARM_AFTER}`, [late, early], "MiB", 1.05);
  }
  // What one kind of run left each time would be twenty.
  for (const what of ["handles", "timers", "windows"] as const) {
    atMost(
      `more ${what} after run ${RUNS} than the ${first[what]} after run ${WARM_AFTER}`,
      last[what] - first[what],
      4,
    );
  }
}, 1_800_000);

async function countAtRest(program: Program) {
  await (await program.page("overlay")).getByRole("button", { name: "Dismiss" }).click();
  await everythingIsBack(program);
  await pause(CALM_MS);
  // The signal asks for the census, which comes back as one line of JSON. Handles are counted from
  // outside, by process id.
  process.kill(program.pid, "SIGUSR2");
  const [, said = ""] = await program.said(/\[census\] (.+)\n/, 60_000);
  return { ...(JSON.parse(said) as Census), handles: handleCount(program.pid) };
}
