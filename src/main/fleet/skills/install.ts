/** A skill of the fleet enters the library, and a recalled one leaves it, only through the engine, which checks its signature. */

import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { mkdir, readdir, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { asText, parseJsonObject } from "../../../shared/json.ts";
import { discardFiles, userDataPath } from "../../base/files/folders.ts";
import { messageOf } from "../../base/log.ts";
import { sha256 } from "../../base/texts/sha256.ts";
import { resolveSkillLibraryRoot } from "../../engine/home/dataHome.ts";
import { trustedSignersPath } from "../../engine/home/trustRoot.ts";
import { parseEngineRows } from "../../engine/rows/engineRow.ts";
import { runCUACommand } from "../../engine/run/command.ts";
import { isSegment, isSha256 } from "../forms.ts";
import { onSkillInstalled } from "./verify.ts";

const STAGED_ENDING = ".skill.json";
const STALE_AFTER_MS = 24 * 3_600_000;
const MAX_SWEPT = 50;

/** Never rejects. What is no skill goes to the engine all the same: it is the judge. */
export async function installSkill(skillJson: string): Promise<{ installed: boolean; detail: string }> {
  if (!skillJson) return { installed: false, detail: "empty skill json" };
  const skill = parseJsonObject(skillJson);
  const [pmsId, taskId] = [skill?.pms_id, skill?.task_id].map((id) => (isSegment(id) ? id : undefined));
  const staged = userDataPath("fleet", "incoming", `${sha256(skillJson)}.${randomUUID()}${STAGED_ENDING}`);
  let step = "could not stage skill";
  try {
    await stage(staged, skillJson);
    step = "install failed to run";
    const answer = await askEngine(["install", staged], [], "installed", pmsId);
    if (!answer) return { installed: false, detail: "the installer produced no JSON result" };
    if (answer.done && pmsId && taskId) onSkillInstalled({ pmsId, taskId });
    return { installed: answer.done, detail: answer.detail };
  } catch (error) {
    return { installed: false, detail: `${step}: ${messageOf(error)}` };
  } finally {
    discardFiles(staged);
  }
}

/** Never rejects. The hash spares a skill that the clinic has taught anew since. */
export async function removeSkill(
  pmsId: string,
  taskId: string,
  expectedSignableSha256: string,
): Promise<{ removed: boolean; detail: string }> {
  const stays = (detail: string) => ({ removed: false, detail });
  if (!isSegment(pmsId) || !isSegment(taskId)) return stays("invalid task signature");
  if (!isSha256(expectedSignableSha256)) return stays("invalid signable sha");
  try {
    const folder = statSync(join(resolveSkillLibraryRoot(), pmsId, taskId), { throwIfNoEntry: false });
    if (!folder?.isDirectory()) return stays(`nothing installed at ${pmsId}::${taskId}`);
    const onlyIf = ["--if-signable-sha", expectedSignableSha256];
    const answer = await askEngine(["remove", pmsId, taskId], onlyIf, "removed", pmsId);
    return answer ? { removed: answer.done, detail: answer.detail } : stays("the remover produced no JSON result");
  } catch (error) {
    return stays(`remove failed to run: ${messageOf(error)}`);
  }
}

/** The engine has not judged the skill, so it is worth another try. The web app knows these words too. */
export function isTransientInstallDetail(detail: string): boolean {
  return /install failed to run|could not stage skill|produced no JSON result/i.test(detail);
}

export function isTransientRemoveDetail(detail: string): boolean {
  return /remove failed to run|produced no JSON result/i.test(detail);
}

/** The last line that holds the key decides, whatever the exit code. Null when there is none. */
async function askEngine(words: string[], flags: string[], key: string, pmsId: string | undefined) {
  const { stdout } = await runCUACommand(
    ["skills", ...words, "--root", resolveSkillLibraryRoot(), ...flags, "--trusted-signers", trustedSignersPath()],
    { suspendShadowCapture: false, watchtower: { task: `skills-${words[0]}`, pmsId, lane: "fleet" } },
  );
  const result = parseEngineRows(stdout).findLast((line) => key in line);
  return result ? { done: result[key] === true, detail: asText(result.detail) } : null;
}

async function stage(path: string, skillJson: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await sweep(dirname(path)).catch(() => {});
  await writeFile(path, skillJson);
}

/** Deletes what a killed program left. */
async function sweep(folder: string): Promise<void> {
  for (const name of (await readdir(folder)).slice(0, MAX_SWEPT)) {
    const path = join(folder, name);
    if (name.endsWith(STAGED_ENDING) && Date.now() - (await stat(path)).mtimeMs > STALE_AFTER_MS) discardFiles(path);
  }
}
