// Whether a task may run at all. One that is refused has touched nothing: no window, no file, no check that waits.
import { isSkillTaskId } from "../../../shared/runs/lane.ts";
import type { PopularTaskResult } from "../../../shared/runs/popularTasks.ts";
import { resolveSkillLibraryRoot } from "../../engine/home/dataHome.ts";
import { probeCapabilitySkillDetail, probeWriteSkillGate, writeSkillTaskFor } from "../../engine/home/skillProbe.ts";
import { reportCuaRunFailure } from "../../watchtower/notices/reportRunFailure.ts";
import { mintRunId } from "../../watchtower/runIds.ts";
import { buildArgs, fitsCommandLine } from "./commandLine/buildArgs.ts";
import { paramStr, type TaskParams } from "./commandLine/params.ts";
import type { PopularTaskRunConfig } from "./config.ts";
import { countOutcome } from "./ending/finalStep.ts";
import { emitPopularTaskDelta } from "./stream/popularTaskEvents.ts";
import { humanTaskLabel } from "./taskKinds.ts";

/**
 * Without a `code` the refusal is told to the caller and the page but not counted.
 */
interface Refusal {
  detail: string;
  /** What the page's status line says, where that is shorter. */
  status?: string;
  /** What the fleet counts it as. */
  code?: "refused_busy" | "refused_skill_absent";
}

/** The parameters to run with, or why not. */
type Admission = { params: TaskParams } | { refusal: Refusal };

/**
 * `admit` never answers this one; it is exported to be handed to `refuse`.
 */
export const BUSY: Refusal = {
  detail: "Another automation is already running on this machine — wait for it to finish and try again.",
  status: "Another automation is already running",
  code: "refused_busy",
};
const MALFORMED_SKILL: Refusal = {
  detail: "That workflow can't be run — its id is missing or malformed. Pick it again from Taught workflows.",
};
/** Half a note in a chart is worse than none. */
const TOO_LONG: Refusal = {
  detail: "That text is too long for the on-screen agent, so it wrote none of it — shorten it and try again.",
};

/**
 * Answers without waiting and starts nothing. A taught workflow takes its own path, because its
 * risk class has to be looked up first.
 */
export function admit(cfg: PopularTaskRunConfig): Admission {
  const { taskId, pmsId, params = {}, skillLibraryRoot: root = resolveSkillLibraryRoot() } = cfg;
  if (taskId === "run-skill") return admitSkill(cfg, params, root);
  const writeSkill = params.allowWrite === true && writeSkillTaskFor(taskId);
  // The gate is in force only when the variable is exactly "1" and the task was allowed to write.
  // Even then only the answer "none" refuses; any other finding lets the run go on.
  const needsSkill = writeSkill && process.env.CORVANE_WRITE_SKILL_GATE === "1";
  if (needsSkill && probeWriteSkillGate(root, pmsId, writeSkill) === "none") return absentSkill(cfg, "unlearned");
  // Built only to be measured: the output path and the window aren't known yet, and the limit
  // leaves room for them.
  return fitsCommandLine(buildArgs(cfg, null, null)) ? { params } : { refusal: TOO_LONG };
}

/**
 * Tells everyone concerned and answers the failed result. Only a missing skill is reported as a
 * run failure, under a run id minted for it, and that report is awaited before the page hears
 * anything.
 */
export async function refuse(cfg: PopularTaskRunConfig, refusal: Refusal): Promise<PopularTaskResult> {
  const { taskId, pmsId, runId } = cfg;
  const { detail, status = detail, code } = refusal;
  const refusalCode = code === "refused_skill_absent" && "skill_absent";
  if (refusalCode)
    await reportCuaRunFailure({ runId: mintRunId(), taskId, pmsId, refusalCode, detail, stderrTail: "" });
  // "done" goes last, after the text that explains it. A run without a `runId` has no page to
  // tell.
  if (runId !== undefined) {
    emitPopularTaskDelta({ runId, kind: "status", text: status });
    emitPopularTaskDelta({ runId, kind: "done", success: false });
  }
  if (code) countOutcome(cfg, { code, ok: false });
  return { success: false, detail, taskId, partial: false, ...(refusalCode && { refusal_code: refusalCode }) };
}

/** A workflow that doesn't say whether it reads or writes is not run. */
function admitSkill(cfg: PopularTaskRunConfig, params: TaskParams, root: string): Admission {
  const skillTaskId = paramStr(params.skillTaskId);
  if (!isSkillTaskId(skillTaskId)) return { refusal: MALFORMED_SKILL };
  const { riskClass, taskName, absence } = probeCapabilitySkillDetail(root, cfg.pmsId, skillTaskId);
  // No risk class means no run. A skill or library that isn't there counts as unlearned, and every
  // other cause as unreadable, so that the person is told which it is.
  if (!riskClass)
    return absentSkill(cfg, absence === "no-skill" || absence === "no-library" ? "unlearned" : "unreadable");
  // What the probe found goes over the caller's values, so a caller can't choose the risk class.
  // The label is replaced only when the skill has a name.
  return { params: { ...params, skillTaskId, skillRiskClass: riskClass, ...(taskName && { skillLabel: taskName }) } };
}

/**
 * Both reasons carry the same code and differ only in the sentence shown.
 */
function absentSkill({ displayName, taskId, params = {} }: PopularTaskRunConfig, why: "unlearned" | "unreadable") {
  const label = humanTaskLabel(taskId, params);
  const detail = {
    unlearned: `${displayName} hasn't learned "${label}" yet — show it once and it will do this on its own.`,
    unreadable: `${displayName} can't read what it learned for "${label}" — show it once more and it will relearn it.`,
  }[why];
  return { refusal: { detail, code: "refused_skill_absent" } } as const;
}
