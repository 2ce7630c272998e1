// What a day must not leave behind.
import { globSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect } from "vitest";
import { PATIENTS } from "../../dev/practice/day.ts";
import type { WatchtowerIncident } from "../../src/shared/channels/upkeep/watchtower.ts";
import { PATIENCE_MS } from "../patience.ts";
import type { Program } from "../program.ts";

/** The program itself, the stand-in's browser, and the microphone guard's watcher. */
const STANDING_PROCESSES = [/chrom/i, /dev\/electron\//, /function watch/];
const TEMPORARY_FILES = [
  "temp/!(Practice Programs){,/**}",
  "Corvane Tarnel/watchtower/staging/**",
  "{Corvane Tarnel,.corvane-cua}/**/*.{tmp,part}",
];
const RECORDS = ["logs/main.log", "watchtower/journal-index.jsonl", "fleet/queue.jsonl"];

/** Tidying up may take a moment. What is still there at the limit is named in the failure. */
export async function untilNone(what: string, find: () => Promise<string[]>): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  let found = await find();
  for (; found.length > 0 && performance.now() < end; found = await find()) await pause(250);
  if (found.length > 0) throw new Error(`${what}:\n${found.join("\n")}`);
}

/** All that a Tarnel with nothing to do has no use for. */
export async function leftovers(program: Program, timersAtRest: string[]): Promise<string[]> {
  const { windows, backstage } = await program.desk();
  const processes = program.leftRunning().filter((command) => !STANDING_PROCESSES.some((it) => it.test(command)));
  const files = globSync(TEMPORARY_FILES, { cwd: program.home }).filter((path) =>
    statSync(join(program.home, path), { throwIfNoEntry: false })?.isFile(),
  );
  return [
    ...processes.map((command) => `the process ${command}`),
    ...without(
      [...windows, ...backstage].map(({ name }) => name),
      ["main", "roomListener"],
    ).map((name) => `the window ${name}`),
    ...without(await program.timers(), timersAtRest).map((timer) => `the timer ${timer}`),
    ...files.map((path) => `the file ${path}`),
  ];
}

export function expectNoPatientNamed({ userData }: Program, incidents: WatchtowerIncident[]): void {
  const names = PATIENTS.flatMap(({ firstName, lastName, preferredName }) =>
    [firstName, lastName, preferredName ?? []].flat(),
  );
  const aName = new RegExp(`(?<!\\p{L})(${names.join("|")})(?!\\p{L})`, "iu");
  const records = RECORDS.map((path) => readFileSync(join(userData, path), "utf8"));
  for (const record of [...records, incidents.map((incident) => JSON.stringify(incident)).join("\n")]) {
    expect(record).not.toBe("");
    expect(record.split("\n").filter((line) => aName.test(line))).toEqual([]);
  }
}

/** Each of those that are allowed stands for one: a second of its kind is too many. */
function without(found: string[], allowed: string[]): string[] {
  const rest = [...found];
  for (const one of allowed) if (rest.includes(one)) rest.splice(rest.indexOf(one), 1);
  return rest;
}
