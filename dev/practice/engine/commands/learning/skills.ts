/*
 * Carries out one of three verbs on a library of skills kept in folders: recording the verdict on
 * a run, installing a signed skill, or removing an installed one. The first word picks the verb
 * from a table that also names the flags it can't do without, and these are checked before the
 * verb runs. Installing sets a skill's trust back, and the verdicts recorded afterwards raise it
 * again. Those verdicts lie in a file beside the skill, so the two share a folder and are deleted
 * together.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isSegment } from "../../../../../src/main/fleet/forms.ts";
import { parseJsonObject } from "../../../../../src/shared/json.ts";
import type { Call } from "../../call.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { putSkill } from "../../home.ts";
import { isSignedByOneOf, signableSha256 } from "../../library/signing.ts";
import { readSkill } from "../../library/skills.ts";

export const call: Call = {
  words: 3,
  needs: ["root"],
  takes: ["pms", "task", "run-id", "outcome", "trusted-signers", "if-signable-sha"],
  switches: ["human-confirmed"],
  resultOnOneLine: true,
};

const VERBS = new Map([
  ["record-run", { needs: ["pms", "task", "run-id", "outcome"], run: recordRun }],
  ["install", { needs: ["trusted-signers"], run: install }],
  ["remove", { needs: ["trusted-signers", "if-signable-sha"], run: remove }],
]);

const RUNS_TO_TRUST = 5;

type Verdicts = Record<string, { clean: boolean; confirmed: boolean }>;

export default async function skills(engine: Engine): Promise<CommandResult> {
  const verb = VERBS.get(engine.words[0] ?? "");
  if (!verb) return { success: false, reason: "unknown_verb" };
  // Only the presence of a flag counts, so an empty value passes here. The first one missing, in
  // the order listed, is the one reported.
  const missing = verb.needs.find((flag) => !(flag in engine.flags));
  return missing ? { success: false, reason: `--${missing} is required` } : verb.run(engine);
}

/** Whatever another clinic has seen of the skill, here it has yet to prove itself. */
function install({
  words: [, staged = ""],
  flags: { root = "", "trusted-signers": signers = "" },
}: Engine): CommandResult {
  const skill = parseJsonObject(readFileSync(staged, "utf8"));
  const refuse = (detail: string) => ({ success: false, installed: false, detail });
  // Both ids become folder names in putSkill, so they are checked before any path is built from
  // them.
  if (!skill || !isSegment(skill.pms_id) || !isSegment(skill.task_id)) return refuse("not a skill");
  if (!isSignedByOneOf(signers, skill)) return refuse("the signature is no trusted signer's");
  // Counts on from the installed skill, or from 0 if there is none: over version 3 this installs
  // 4, over nothing it installs 1.
  const version = (readSkill(skill.pms_id, skill.task_id, root)?.version ?? 0) + 1;
  // The overrides must follow the spread, or the staged file's own version and trust would win.
  // The version belongs in here too, because putSkill lets the fields it is given replace its
  // version argument.
  const untried = { ...skill, version, trust: "twin-verified", provenance: "fleet" };
  // putSkill appends the library's folder name itself, so it needs the parent of root.
  putSkill(dirname(root), skill.pms_id, skill.task_id, untried, version);
  return { success: true, installed: true, detail: `installed as version ${version}` };
}

function remove({ words: [, pms = "", task = ""], flags }: Engine): CommandResult {
  const { file = "", ...skill } = readSkill(pms, task, flags.root) ?? {};
  // The file path was split off above so that it doesn't enter the hash. A mismatch removes
  // nothing, yet still reports success.
  if (signableSha256(skill) !== flags["if-signable-sha"]) {
    return { success: true, removed: false, detail: "another skill is installed there" };
  }
  rmSync(dirname(file), { recursive: true });
  return { success: true, removed: true, detail: "removed" };
}

/** Counts a verdict on a skill's run, once. A clean run that a person confirmed proves the skill. */
function recordRun(engine: Engine): CommandResult {
  const { pms = "", task = "", root, "run-id": runId = "", outcome, "human-confirmed": confirmed } = engine.flags;
  const found = readSkill(pms, task, root);
  if (!found) return { success: true, recorded: false, reason: "no_skill" };

  const { file, ...skill } = found;
  const verdictsFile = join(dirname(file), "verdicts.json");
  const earlier: Verdicts = existsSync(verdictsFile) ? JSON.parse(readFileSync(verdictsFile, "utf8")) : {};
  // The earlier verdicts are spread last, so the first one on a run id stands: a run recorded as
  // clean stays clean when it is sent again with another outcome.
  const verdicts = { [runId]: { clean: outcome === "clean", confirmed: confirmed === "true" }, ...earlier };
  const clean = Object.values(verdicts).filter((verdict) => verdict.clean);
  const proofs = clean.filter((verdict) => verdict.confirmed).length;
  // One to four confirmed clean runs give "live-verified", the fifth gives "trusted". With none
  // the trust stays as it was, and "trusted" is never lowered here.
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
