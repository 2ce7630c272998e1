/** Whether the engine has a skill for a task, and how far it can be trusted. Read from the library at every call. */

import { readFileSync, type Stats, statSync } from "node:fs";
import { join } from "node:path";
import { parseJsonObject } from "../../../shared/json.ts";
import { RISK_CLASSES, type RiskClass, SKILL_TRUST_LEVELS } from "../../../shared/runs/lane.ts";
import { shownText } from "../../../shared/text.ts";
import { resolveSkillLibraryRoot } from "./dataHome.ts";

const SKILL_SCHEMA_TAG = "skill/v1";
/** A skill at these levels has been seen to work in a clinic. */
export const CAPABILITY_TRUSTS = ["live-verified", "trusted"];
const MAX_TASK_NAME_LENGTH = 80;

const WRITE_SKILL_TASKS = new Map([
  ["write-note", "write_note"],
  ["chart-write", "chart_write"],
]);

export interface SkillCapabilityDetail {
  /** A verifiable skill is there, but has yet to prove itself, or to prove itself again. */
  capability: "absent" | "verifiable" | "available";
  absence?: "no-library" | "no-skill" | "unreadable";
  trust?: (typeof SKILL_TRUST_LEVELS)[number];
  provenAt?: string;
  riskClass?: RiskClass;
  taskName?: string;
}

export type WriteSkillGateVerdict = "present" | "none" | "unknown";

export function defaultSkillLibraryRoot(): string {
  return resolveSkillLibraryRoot();
}

/** Never throws for what it finds on the disk. */
export function probeCapabilitySkillDetail(root: string, pmsId: string, taskId: string): SkillCapabilityDetail {
  if (!isFolderName(pmsId) || !lookUp(join(root, pmsId))?.isDirectory()) return absent("no-library");
  if (!isFolderName(taskId)) return absent("no-skill");
  const folder = join(root, pmsId, taskId);
  const pointer = readObject(join(folder, "current.json"));
  if (pointer === "missing") return absent("no-skill");
  if (!Number.isInteger(pointer?.version)) return absent("unreadable");

  const path = join(folder, skillFileName(Number(pointer?.version)));
  const skill = readObject(path);
  if (skill === "missing" || !skill) return absent("unreadable");
  const trust = SKILL_TRUST_LEVELS.find((level) => level === skill.trust);
  if (!trust || ("schema" in skill && skill.schema !== SKILL_SCHEMA_TAG)) return absent("unreadable");

  const available = CAPABILITY_TRUSTS.includes(trust) && skill.needs_reverify !== true;
  const provenAt = available && trust === "trusted" && lookUp(path)?.mtime.toISOString();
  const riskClass = RISK_CLASSES.find((known) => known === skill.risk_class);
  const taskName = shownText(skill.task_name, MAX_TASK_NAME_LENGTH);
  return {
    capability: available ? "available" : "verifiable",
    trust,
    ...(provenAt && { provenAt }),
    ...(riskClass && { riskClass }),
    ...(taskName && { taskName }),
  };
}

export function probeCapabilitySkill(root: string, pmsId: string, taskId: string): SkillCapabilityDetail["capability"] {
  return probeCapabilitySkillDetail(root, pmsId, taskId).capability;
}

export function hasCapabilitySkill(root: string, pmsId: string, taskId: string): boolean {
  return probeCapabilitySkill(root, pmsId, taskId) === "available";
}

/** Only "none" says for certain that a write was never taught. */
export function probeWriteSkillGate(root: string, pmsId: string, taskId: string): WriteSkillGateVerdict {
  const { absence } = probeCapabilitySkillDetail(root, pmsId, taskId);
  if (!absence) return "present";
  return absence === "no-skill" ? "none" : "unknown";
}

/** The skill that a popular task needs in order to write; null for every task without such a gate. */
export function writeSkillTaskFor(taskId: string): string | null {
  return WRITE_SKILL_TASKS.get(taskId) ?? null;
}

export function skillFileName(version: number): string {
  return `v${String(version).padStart(2, "0")}.skill.json`;
}

function absent(absence: SkillCapabilityDetail["absence"]): SkillCapabilityDetail {
  return { capability: "absent", absence };
}

/** Ids may come from a page, and must not lead out of the library. */
function isFolderName(id: string): boolean {
  return !/^\.*$|[\\/]/.test(id);
}

function lookUp(path: string): Stats | null {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}

function readObject(path: string): Record<string, unknown> | "missing" | null {
  try {
    return parseJsonObject(readFileSync(path, "utf8"));
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? "missing" : null;
  }
}
