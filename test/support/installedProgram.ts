// For the tests of an installed Tarnel that updates or repairs itself.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { zoneAtHour } from "../../dev/electron/desk/clock.ts";
import { versionAfter } from "../../dev/practice/updates/EngineReleases.ts";
import type { ProgramRelease } from "../../dev/practice/updates/ProgramReleases.ts";
import { TARNEL_VERSION } from "../../src/main/base/texts/version.ts";
import { type Program, startProgram } from "../program.ts";

export const HOUR = 3_600_000;

/** What is installed, and what the maker publishes after it. */
export const [INSTALLED, NEXT, AFTER_NEXT] = [
  TARNEL_VERSION,
  versionAfter(TARNEL_VERSION),
  versionAfter(versionAfter(TARNEL_VERSION)),
];

/** At that hour of the clinic's day, whenever the test runs. Answers once its first look at the feed is over. */
export async function startAt(hour: number, wishes: Parameters<typeof startProgram>[0] = {}): Promise<Program> {
  const settings = { roomListener: { enabled: false }, micGuard: { enabled: false } };
  const program = await startProgram({ installed: true, settings, env: { TZ: zoneAtHour(hour) }, ...wishes });
  await program.said(/\[app-update\] up to date/);
  return program;
}

/**
 * The maker publishes a new Tarnel, and the next look at the feed comes now. Answers once it is staged: at night its card
 * is gone again before a busy machine has found it.
 */
export async function offer(program: Program, release?: ProgramRelease): Promise<void> {
  const version = program.updates.program.publish(release);
  await program.order({ hurryMs: 4 * HOUR });
  await program.said(new RegExp(`downloaded ${version} `));
}

/** The version and the arguments of each installer that has run. */
export function installs({ home }: Program): string[] {
  const log = join(home, "Programs/Corvane Tarnel/installer.log");
  return existsSync(log) ? readFileSync(log, "utf8").trim().split("\n") : [];
}

export function stateFile({ userData }: Program, name: string): unknown {
  const path = join(userData, "app-update", name);
  return existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : null;
}
