/*
 * Records the verdict on one run of a skill and works out from all verdicts so far how far the
 * skill is trusted. The verdicts lie in a JSON file beside the skill's own, and both are rewritten
 * on each recorded call. An unknown verb is a failure, while a skill that doesn't exist is a
 * success with nothing recorded.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Call } from "../call.ts";
import type { CommandResult, Engine } from "../Engine.ts";
import { readSkill } from "../skills.ts";

export const call: Call = {
  words: 1,
  needs: ["pms", "task", "run-id", "outcome", "root"],
  switches: ["human-confirmed"],
  resultOnOneLine: true,
};

const RUNS_TO_TRUST = 5;

type Verdicts = Record<string, { clean: boolean; confirmed: boolean }>;

/** "record-run" counts a verdict on a skill's run, once. A clean run that a person confirmed proves the skill. */
export default async function skills(engine: Engine): Promise<CommandResult> {
  const { pms = "", task = "", root, "run-id": runId = "", outcome, "human-confirmed": confirmed } = engine.flags;
  const found = readSkill(pms, task, root);
  if (engine.words[0] !== "record-run") return { success: false, recorded: false, reason: "unknown_verb" };
  if (!found) return { success: true, recorded: false, reason: "no_skill" };

  // The path is left out so that it isn't written back into the skill's file.
  const { file, ...skill } = found;
  const verdictsFile = join(dirname(file), "verdicts.json");
  const earlier: Verdicts = existsSync(verdictsFile) ? JSON.parse(readFileSync(verdictsFile, "utf8")) : {};
  // A run id already on file keeps its first verdict, because the earlier entries overwrite the
  // new one. Sending a run twice therefore doesn't raise the counts.
  const verdicts = { [runId]: { clean: outcome === "clean", confirmed: confirmed === "true" }, ...earlier };
  const clean = Object.values(verdicts).filter((verdict) => verdict.clean);
  const proofs = clean.filter((verdict) => verdict.confirmed).length;
  // A clean run without confirmation counts as clean but proves nothing. Two confirmed ones give
  // "live-verified", five give "trusted", and a trusted skill stays so.
  if (proofs > 0 && skill.trust !== "trusted") skill.trust = proofs >= RUNS_TO_TRUST ? "trusted" : "live-verified";
  writeFileSync(verdictsFile, JSON.stringify(verdicts, null, 2));
  writeFileSync(file, JSON.stringify(skill, null, 2));
  return {
    success: true,
    recorded: true,
    already_recorded: runId in earlier,
    trust: skill.trust,
    risk_class: skill.risk_class,
    runs: Object.keys(verdicts).length,
    clean_runs: clean.length,
    confirmed_clean_runs: proofs,
    n: RUNS_TO_TRUST,
  };
}
