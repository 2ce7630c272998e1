// What the practice's two recorders share. Nobody works at its desk, so each beat makes up what a person did.
import { readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { writeWhole } from "../../../../src/main/base/files/wholeFile.ts";
import type { CommandResult, Engine } from "../Engine.ts";

export type Recorder = "shadow" | "demo";
export type RecorderOrder = "hang" | "die" | "rotate" | "write broken lines";

const SUSPEND_FILE_FRESH_MS = 5000;

/** For the recorder that runs, or else for the next one. */
export function tellRecorder(home: string, recorder: Recorder, order: RecorderOrder): void {
  writeWhole(orderFile(home, recorder), JSON.stringify(order));
}

/** Waits for the next beat, and does what it was told meanwhile. Ends the process when the consent is gone. */
export async function nextBeat(engine: Engine, recorder: Recorder, hasConsent: () => boolean) {
  await engine.pass(2);
  requireConsent(hasConsent());
  const file = orderFile(inHome(), recorder);
  const order = readJson<RecorderOrder>(file);
  if (order) rmSync(file);
  if (order === "die") {
    engine.say("the input hook was lost");
    process.exit(1);
  }
  if (order === "hang") {
    engine.say("[practice] hanging");
    await sleep(2 ** 31 - 1);
  }
  if (order === "write broken lines") {
    process.stdout.write(`{"event": "heartb\nTraceback\nnull\n[1]\n\r\n{"event": "${"endless ".repeat(400_000)}\n`);
  }
  const signal = statSync(process.env.CORVANE_SHADOW_SUSPEND_FILE ?? "", { throwIfNoEntry: false });
  // A test's clock may be ahead of this one, or stand still.
  return { order, suspended: signal !== undefined && Date.now() - signal.ctimeMs < SUSPEND_FILE_FRESH_MS };
}

export function requireConsent(given: boolean): void {
  if (given) return;
  print({ ok: false, error: "consent missing or inactive" });
  process.exit(2);
}

/** Runs one verb of a command. A wish can hold it, or make it fail, by the words that name it. */
export async function runVerb(
  engine: Engine,
  words: string,
  verb: ((engine: Engine) => object | Promise<object>) | undefined,
): Promise<CommandResult> {
  await engine.think(words);
  const { fails } = engine.wishes;
  if (!verb) return { success: false, ok: false, error: `no such verb: ${words}` };
  if (fails?.at && words.includes(fails.at)) return { success: false, ok: false, error: fails.reason };
  return { success: true, ok: true, ...(await verb(engine)) };
}

export function print(line: object): void {
  process.stdout.write(`${JSON.stringify(line)}\n`);
}

export function inHome(...names: string[]): string {
  return join(process.env.CORVANE_CUA_HOME ?? "", ...names);
}

export function readJson<T>(file: string): T | null {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
}

export function writeJson(file: string, value: unknown): void {
  writeWhole(file, JSON.stringify(value, null, 2));
}

function orderFile(home: string, recorder: Recorder): string {
  return join(home, `practice-${recorder}-recorder.json`);
}
