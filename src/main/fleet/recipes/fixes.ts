/** Setting a fix and taking it back, for the fleet's recipes and the Doctor's proposals alike. */

import { getRuntimeEnvOverride, setRuntimeEnvOverride } from "../../engine/process/overrides.ts";
import { enqueueFleetEvent } from "../../watchtower/fleetQueue.ts";
import { type ChangeResult, clearClinicOverride, getClinicOverride, setClinicOverride } from "./clinicConfig.ts";
import type { RecipeFix } from "./recipe.ts";

export type SettableFix = Exclude<RecipeFix, { type: "skill_ref" }>;

/** A fix that knows what stood before it. Neither of its calls rejects. */
export interface PreparedFix {
  /** What stands is this very fix. */
  inForce: boolean;
  set(): Promise<ChangeResult>;
  takeBack(): Promise<ChangeResult>;
}

let line: Promise<unknown> = Promise.resolve();

/** One fix at a time, from preparing it to taking it back: two at once would put back each other's state. */
export function inRecipeLine<T>(work: () => Promise<T>): Promise<T> {
  const done = line.then(work);
  line = done.catch(() => {});
  return done;
}

/** Changes nothing yet. Null when what stands can't be read: there would be no way back. */
export async function prepareFix(fix: SettableFix): Promise<PreparedFix | null> {
  return fix.type === "env_tune" ? prepareKnob(fix.key, fix.value) : prepareOverride(fix.pms_id, fix.patch);
}

/** Tells the fleet how a fix has fared. */
export function queueFixOutcome(
  code: "fix_proposed" | "fix_applied" | "fix_verified" | "fix_reverted" | "unresolved",
  pms_id: string,
): void {
  const ok = code === "fix_applied" || code === "fix_verified";
  void enqueueFleetEvent({ source: "doctor", kind: "doctor_outcome", code, pms_id, ok });
}

function prepareKnob(key: string, value: string): PreparedFix {
  const before = getRuntimeEnvOverride(key);
  const turn = async (to: string | undefined) => {
    setRuntimeEnvOverride(key, to);
    return { ok: true, detail: "" };
  };
  return { inForce: before === value, set: () => turn(value), takeBack: () => turn(before) };
}

async function prepareOverride(pmsId: string, patch: Record<string, string>): Promise<PreparedFix | null> {
  const before = await getClinicOverride(pmsId);
  if (before === "unreadable") return null;
  const takeBack = () => (before ? setClinicOverride(pmsId, before) : clearClinicOverride(pmsId));
  return {
    inForce: JSON.stringify(before) === JSON.stringify(patch),
    async set() {
      const result = await setClinicOverride(pmsId, patch);
      // An engine that was stopped after it had written would leave a fix that nobody has tried.
      if (result.unanswered) await takeBack();
      return result;
    },
    takeBack,
  };
}
