/** Takes recalled skills out of the library. The feed repeats its recalls, so those that are dealt with are remembered. */

import { isJsonObject, textOr } from "../../../shared/json.ts";
import { isSha256, splitTaskSignature } from "../forms.ts";
import { isTransientRemoveDetail, removeSkill } from "../skills/install.ts";
import { syncFleetState } from "../syncState.ts";

const MAX_RECALLS_PER_CYCLE = 10;

export async function processRecalls(recalled: unknown[]): Promise<void> {
  const known = syncFleetState().handledRecallKeys;
  const handled: string[] = [];
  let attempts = 0;
  for (const recall of recalled.filter(isJsonObject)) {
    if (attempts === MAX_RECALLS_PER_CYCLE) break;
    const [signature, hash] = [textOr(recall.task_signature, ""), textOr(recall.signable_sha256, "")];
    const key = recallKey(signature, hash);
    if (!key || known.includes(key) || handled.includes(key)) continue;
    const task = splitTaskSignature(signature);
    if (task) {
      attempts += 1;
      const { removed, detail } = await removeSkill(task.pmsId, task.taskId, hash);
      if (!removed && isTransientRemoveDetail(detail)) break;
    }
    handled.push(key);
  }
  if (handled.length > 0) syncFleetState({ handledRecallKeys: handled });
}

/** Null for a recall that doesn't say exactly which skill it means. */
export function recallKey(taskSignature: string, signableSha256: string): string | null {
  return taskSignature && isSha256(signableSha256) ? `${taskSignature}:${signableSha256}` : null;
}
