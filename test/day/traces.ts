// What a day must not leave behind.
import { globSync, readFileSync, statSync } from "node:fs";
import { join, matchesGlob } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { callView } from "../../dev/gallery/sideCards.ts";
import { PATIENTS } from "../../dev/practice/day.ts";
import type { WatchtowerIncident } from "../../src/shared/channels/upkeep/watchtower.ts";
import { PATIENCE_MS } from "../patience.ts";
import type { Program } from "../program.ts";

/** The stand-in's browser has as many processes as it likes. */
const BROWSER = /^(\/bin\/sh (-e )?)?\S*\/chrom[^/\s]* /;
/** One of each: the program itself, and the microphone guard's watcher. */
const STANDING_PROCESSES = ["dev/electron/dist/../desk/start.ts", "(function watch("];

/** The engine's home is the engine's; only our drafts are looked for there. */
const FILES = ["{temp,Corvane Tarnel}/**/{*,.*}", ".corvane-cua/**/*.tmp"];
/** What is meant to stay. Every other file is left over, whatever its name. */
const KEPT_FILES = [
  "temp/Practice Programs/*",
  ...[
    "{*.json,mic-guard.ps1}",
    "Browser/**/{*,.*}",
    "logs/{main.log,session.json}",
    "watchtower/{*.json,journal-index.jsonl,bundles/*.cvwt}",
    "agenda/receipts/*.json",
    "assistant-journal/*.jsonl",
    "fleet/queue.jsonl",
    "cua/*.json",
    "app-update/{.updaterId,whats-new.json,update-day.json,updater/pending/{update-info.json,Tarnel-Setup-*.exe}}",
  ].map((pattern) => `Corvane Tarnel/${pattern}`),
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
export async function leftovers(program: Program, page: Page, timersAtRest: string[]): Promise<string[]> {
  const processes = program
    .leftRunning()
    .filter((command) => !BROWSER.test(command))
    .map((command) => STANDING_PROCESSES.find((words) => command.includes(words)) ?? command);
  const { windows, backstage } = await program.desk();
  const names = [...windows, ...backstage].map(({ name }) => name);
  const { state } = await page.evaluate(() => window.corvaneTarnel.getRoomListenerStatus());
  return [
    ...without(processes, STANDING_PROCESSES).map((command) => `the process ${command}`),
    ...without(names, state === "listening" ? ["main", "roomListener"] : ["main"]).map((name) => `the window ${name}`),
    ...without(await program.timers(), timersAtRest).map((timer) => `the timer ${timer}`),
    ...leftoverFiles(program),
  ];
}

export function leftoverFiles({ home }: Program): string[] {
  return globSync(FILES, { cwd: home })
    .filter((path) => !KEPT_FILES.some((kept) => matchesGlob(path, kept)))
    .filter((path) => statSync(join(home, path), { throwIfNoEntry: false })?.isFile())
    .map((path) => `the file ${path}`);
}

/** A sealed recording may name patients. These records may not, and none of them may be empty. */
export function expectNoPatientNamed({ userData }: Program, incidents: WatchtowerIncident[]): void {
  const names = PATIENTS.flatMap(({ firstName, lastName, preferredName }) => [firstName, lastName, preferredName]);
  const words = [...names, callView().callerName].join(" ").trim().split(/ +/);
  const aName = new RegExp(`(?<!\\p{L})(${plain(words.join("|"))})(?!\\p{L})`, "iu");
  const told = incidents.map((incident) => JSON.stringify(incident)).join("\n");
  for (const record of [...RECORDS.map((path) => readFileSync(join(userData, path), "utf8")), told]) {
    expect(record).not.toBe("");
    expect(record.split("\n").filter((line) => aName.test(plain(line)))).toEqual([]);
  }
}

/** Without accents, and without JSON's "\n", whose letter would stick to a name that begins a line. */
function plain(text: string): string {
  return text
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .replace(/(?<!\\)\\[nrt]/g, " ");
}

/** Each of those that are allowed stands for one: a second of its kind is too many. */
function without(found: string[], allowed: string[]): string[] {
  const rest = [...found];
  for (const one of allowed) if (rest.includes(one)) rest.splice(rest.indexOf(one), 1);
  return rest;
}
