/** Reads the engine's skill library: a folder for each practice software, and in it one for each task. */

import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { parseJsonObject } from "../../../shared/json.ts";
import { resolveSkillLibraryRoot } from "../../engine/home/dataHome.ts";
import { skillFileName } from "../../engine/home/skillProbe.ts";

export type SkillFile = Record<string, unknown>;

export interface CurrentSkill {
  /** The folders' names, whatever the file says. */
  pmsId: string;
  taskId: string;
  version: number;
  skill: SkillFile;
}

/** Each task's current version. A folder that holds none that can be read is passed over. */
export async function currentSkills(isWanted = (_taskId: string) => true): Promise<CurrentSkill[]> {
  const root = resolveSkillLibraryRoot();
  const found: CurrentSkill[] = [];
  for (const pmsId of await namesIn(root)) {
    for (const taskId of (await namesIn(join(root, pmsId))).filter(isWanted)) {
      const version = parseJsonObject((await textOf(join(root, pmsId, taskId, "current.json"))) ?? "")?.version;
      if (typeof version !== "number" || !Number.isInteger(version)) continue;
      const skill = parseJsonObject((await readSkillText(pmsId, taskId, version)) ?? "");
      if (skill) found.push({ pmsId, taskId, version, skill });
    }
  }
  return found;
}

export function readSkillText(pmsId: string, taskId: string, version: number): Promise<string | null> {
  return textOf(join(resolveSkillLibraryRoot(), pmsId, taskId, skillFileName(version)));
}

export function isSkillVersion(version: number): boolean {
  return Number.isInteger(version) && version >= 1 && version <= 99;
}

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

function textOf(path: string): Promise<string | null> {
  return readFile(path, "utf8").catch(() => null);
}
