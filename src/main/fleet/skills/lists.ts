/** What the web app sees of the library: the skills that it may offer to other clinics, and those that were taught. */

import type { ShareableSkillMeta, TaughtSkillMeta } from "../../../shared/channels/upkeep/fleet.ts";
import { asText, isJsonObject, numberOr, parseJsonObject } from "../../../shared/json.ts";
import { coreJobOfPlannerTask } from "../../../shared/runs/coreJobs.ts";
import { SKILL_PROVENANCES } from "../../../shared/runs/lane.ts";
import { sha256 } from "../../base/texts/sha256.ts";
import { canonicalJson, splitTaskSignature } from "../forms.ts";
import { type CurrentSkill, currentSkills, isSkillVersion, readSkillText, type SkillFile } from "./library.ts";

const MAX_REPAIRED_STEPS = 64;

/** Only what has proved itself here, and can do little harm. */
export async function listShareableSkills(): Promise<{ skills: ShareableSkillMeta[] }> {
  // A null from `shareableMeta` turns into an empty list, which `flatMap` drops.
  return { skills: (await currentSkills()).flatMap((found) => shareableMeta(found) ?? []) };
}

/** A person's version of a core job is in the corrections list instead. Seeds are drafts made from a manual. */
export async function listTaughtSkills({ includeSeeds = false } = {}): Promise<TaughtSkillMeta[]> {
  // The filter sees the folder's name, so the files of a core job are not even opened.
  const taught = await currentSkills((taskId) => !coreJobOfPlannerTask(taskId));
  return taught.map(taughtMeta).filter(({ provenance }) => includeSeeds || provenance !== "doc-draft");
}

/**
 * Reads the version that is asked for, which need not be the current one. The answer is the
 * canonical text, the same form that `shareableMeta` hashes, so the two can be compared.
 */
export async function readSkill(
  taskSignature: string,
  version: number,
): Promise<{ skillJson: string } | { error: string }> {
  const task = splitTaskSignature(taskSignature);
  if (!task || !isSkillVersion(version)) return { error: "invalid task signature" };
  const text = await readSkillText(task.pmsId, task.taskId, version);
  if (text === null) return { error: `skill not found: ${taskSignature} v${version}` };
  const skill = parseJsonObject(text);
  // A file that is no JSON object and one that can't be written in canonical form both end in the
  // same error below.
  const skillJson = skill && canonicalSkillText(skill);
  return skillJson ? { skillJson } : { error: `skill file did not parse: ${taskSignature} v${version}` };
}

export function normalizeTaughtProvenance(raw: unknown): TaughtSkillMeta["provenance"] {
  return SKILL_PROVENANCES.find((known) => known === raw) ?? "unknown";
}

/**
 * Keeps whole numbers from 1 up, each once: [3, 1, 3, 0, 2.5, "4"] becomes [1, 3]. Null stands for
 * no list as well as for one with nothing usable in it.
 */
export function coerceRepairedSteps(raw: unknown): number[] | null {
  const steps: number[] = Array.isArray(raw) ? raw.filter((step) => Number.isInteger(step) && step >= 1) : [];
  // The cut comes before the sort, so what goes beyond 64 is what the file lists last, not the
  // highest steps.
  return steps.length > 0 ? [...new Set(steps)].slice(0, MAX_REPAIRED_STEPS).sort((a, b) => a - b) : null;
}

/** Without what differs from one workstation to the next. Null for a file that is nested too deeply to be written. */
function canonicalSkillText({
  _stored_hash,
  stats: _stats,
  created_at: _created,
  ...shared
}: SkillFile): string | null {
  try {
    // Only the top level loses those keys. A `stats` inside another object stays and counts in the
    // hash.
    return canonicalJson(shared);
  } catch {
    return null;
  }
}

function shareableMeta({ version, skill }: CurrentSkill): ShareableSkillMeta | null {
  const { trust, risk_class: riskClass } = skill;
  // Names the values that pass, so a missing or unknown trust is refused; the risk class below
  // works the same way.
  if (trust !== "live-verified" && trust !== "trusted") return null;
  if (riskClass !== "read" && riskClass !== "low_risk_write") return null;
  // These ids come from the skill's own fields, while `taughtMeta` takes the folders' names.
  const [pmsId, taskId] = [asText(skill.pms_id), asText(skill.task_id)];
  const text = canonicalSkillText(skill);
  if (skill.needs_reverify === true || !pmsId || !taskId || !text) return null;
  const provenance = asText(skill.provenance);
  const taskSignature = `${pmsId}::${taskId}`;
  return { taskSignature, pmsId, taskId, version, trust, riskClass, provenance, contentSha256: sha256(text) };
}

function taughtMeta({ skill, ...place }: CurrentSkill): TaughtSkillMeta {
  const stats = isJsonObject(skill.stats) ? skill.stats : {};
  // The file counts in seconds and the web app gets whole milliseconds: 1.5 becomes 1500. Without
  // a number it stays null, so that "has not run" is not mistaken for the time 0.
  const lastRunAt = numberOr(stats.last_run_at, null);
  const repairedSteps = coerceRepairedSteps(skill.repaired_steps);
  // `signed` says that a signature is present, not that it was checked. `repairedSteps` is absent,
  // rather than null, when there are none.
  return {
    ...place,
    trust: asText(skill.trust),
    riskClass: asText(skill.risk_class),
    needsReverify: skill.needs_reverify === true,
    runs: numberOr(stats.runs, 0),
    cleanRuns: numberOr(stats.clean_runs, 0),
    lastRunAtMs: lastRunAt === null ? null : Math.round(lastRunAt * 1000),
    signed: (skill.signature ?? null) !== null,
    provenance: normalizeTaughtProvenance(skill.provenance),
    ...(repairedSteps && { repairedSteps }),
  };
}
