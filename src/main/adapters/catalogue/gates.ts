// Whether a task may run in a described practice software. Record traces and remote commands know these sentences.
import type { PopularTaskId, PopularTaskOptions, PopularTaskResult } from "../../../shared/runs/popularTasks.ts";
import { reportCuaRunFailure } from "../../watchtower/notices/reportRunFailure.ts";
import { mintRunId } from "../../watchtower/runIds.ts";
import { TASK_FACETS, type UniversalPmsDescriptor } from "./descriptors.ts";
import { facetVerdict } from "./facets.ts";

/** The result of a task that is refused; null for one that may run. */
export async function refusalOf(
  pms: UniversalPmsDescriptor,
  taskId: PopularTaskId,
  { unattended, attended }: PopularTaskOptions,
): Promise<PopularTaskResult | null> {
  const { displayName, pmsId } = pms;
  const facet = TASK_FACETS[taskId];
  const verdict = facet && facetVerdict(pms, facet);
  const refuse = (detail: string) => ({ success: false, detail, taskId, partial: false });
  if (verdict?.proven) return null;
  if (unattended) {
    return refuse(
      `${displayName} cannot run "${taskId}" unattended — only a proven (trusted) skill may run without supervision on this machine.`,
    );
  }
  if (verdict?.attendedKnowledge) {
    if (attended) return null;
    return refuse(
      `${displayName} reads this only while someone is watching, until it has proven itself on this computer.`,
    );
  }
  if (verdict?.capability !== "absent") return null;
  const detail = notLearned(pms, `"${taskId}"`);
  await reportCuaRunFailure({ runId: mintRunId(), taskId, pmsId, refusalCode: "skill_absent", detail, stderrTail: "" });
  return { ...refuse(detail), refusal_code: "skill_absent" };
}

export function notLearned({ displayName }: UniversalPmsDescriptor, what: string): string {
  return `${displayName} has not learned ${what} yet — no verified skill is installed for it on this machine.`;
}
