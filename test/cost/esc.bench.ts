import { existsSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { playIntoMicrophone } from "../../dev/practice/sound/microphone.ts";
import { SOUNDS } from "../../dev/practice/sound/sounds.ts";
import { type Program, startProgram } from "../program.ts";
import { childWith, isRunning, MIB } from "./figures.ts";
import { atMostTimes, inTurns, median } from "./limits.ts";
import { ESC, heldSync, onSmallScreen } from "./runs.ts";

const ROUNDS = 3;
/** Its seal outlasts the next run's start. */
const RECORDING_BYTES = 1500 * MIB;

const watchtower = (program: Program, ...names: string[]) => join(program.userData, "watchtower", ...names);

test("Esc ends the engine in at most twice the time while a bundle is sealed and a visit is heard", async () => {
  await using calm = await startWorkstation();
  await using busy = await startWorkstation();
  playIntoMicrophone(busy.home, SOUNDS.visit());

  const [atRest, atWork]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    atRest.push(await stopHeldRun(calm));
    await switchListener(busy, true);
    await busy.said(/microphone open/, 30_000);
    let staging = "";
    await stopHeldRun(busy, () => {
      staging = watchtower(busy, "staging", ...readdirSync(watchtower(busy, "staging")));
      writeFileSync(join(staging, "recording.bin"), "");
      truncateSync(join(staging, "recording.bin"), RECORDING_BYTES);
    });
    atWork.push(await stopHeldRun(busy));
    expect(existsSync(staging), "the seal still goes on").toBe(true);
    expect(
      (await busy.desk()).backstage,
      `the microphone is still open:\n${readFileSync(join(busy.userData, "logs/main.log"))}`,
    ).toHaveLength(1);
    // Before it is sure of the visit: it would then ask, and close the microphone.
    await switchListener(busy, false);
    await busy.until("the seal", async () => readdirSync(watchtower(busy, "staging")).length === 0, 120_000);
    for (const name of readdirSync(watchtower(busy, "bundles"))) rmSync(watchtower(busy, "bundles", name));
  }
  atMostTimes("Esc while sealing and listening / at rest", [median(atWork), median(atRest)], "ms", 2);
}, 600_000);

test("and in a flood of 20,000 thoughts", async () => {
  await using program = await startWorkstation();
  async function stopFlood(): Promise<number> {
    const run = heldSync(program, { trouble: "floods its thoughts", lines: 20_000 });
    await program.said(/considering cell/);
    const ms = await pressEsc(program);
    expect(await run).toMatchObject({ cancelled: true });
    return ms;
  }
  atMostTimes("Esc in a flood / at rest", await inTurns(ROUNDS, stopFlood, () => stopHeldRun(program)), "ms", 2);
}, 600_000);

async function startWorkstation(): Promise<Program> {
  return onSmallScreen(await startProgram({ installed: true, settings: { roomListener: { enabled: false } } }));
}

async function switchListener(program: Program, enabled: boolean): Promise<void> {
  const page = await program.page("main");
  await page.evaluate((enabled) => window.corvaneTarnel.saveSettings({ roomListener: { enabled } }), enabled);
}

async function stopHeldRun(program: Program, whileHeld?: () => void): Promise<number> {
  const run = heldSync(program);
  await program.said(/\[practice\] holding/);
  whileHeld?.();
  const ms = await pressEsc(program);
  expect(await run).toMatchObject({ cancelled: true });
  return ms;
}

/** Answers how long the engine lived on. */
async function pressEsc(program: Program): Promise<number> {
  const desktop = await program.desktop();
  const engine = childWith(program.pid, "sync-calendar");
  if (!engine) throw new Error("No engine runs.");
  const pressed = performance.now();
  await desktop.personActs(ESC);
  while (isRunning(engine)) await pause(2);
  return performance.now() - pressed;
}
