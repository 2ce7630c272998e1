// The skills of the engine's library, as far as its own commands need them.
import { readFileSync } from "node:fs";
import { join } from "node:path";

export interface Skill {
  task_signature: string;
  version: number;
  trust: string;
  risk_class?: string;
  /** Where it is kept. */
  file: string;
}

export function readSkill(
  pmsId: string,
  job: string,
  root = join(process.env.CORVANE_CUA_HOME ?? "", "skill_library"),
): Skill | null {
  try {
    const { version } = JSON.parse(readFileSync(join(root, pmsId, job, "current.json"), "utf8"));
    const file = join(root, pmsId, job, `v${String(version).padStart(2, "0")}.skill.json`);
    return { ...JSON.parse(readFileSync(file, "utf8")), file };
  } catch {
    return null;
  }
}
