// What is kept of the engine's answer to a compile.
import type { DemoCompileSummary } from "../../../../shared/channels/clinic/learning.ts";
import { clampText, clampTexts, type Fields } from "../../engineValues.ts";
import { isCountedFromOne } from "./engineArguments.ts";

const INTENT_MAX_COUNT = 40;
const INTENT_MAX_CHARS = 200;

/** Null for an answer that names no skill. */
export function coerceCompileSummary(result: Fields): DemoCompileSummary | null {
  const task_signature = clampText(result.task_signature, 200);
  if (!task_signature) return null;
  const finiteOr0 = (value: unknown) => (Number.isFinite(value) ? Number(value) : 0);
  const trust = clampText(result.trust, 40);
  return {
    task_signature,
    skill_version: finiteOr0(result.skill_version),
    steps: finiteOr0(result.steps),
    intents: clampTexts(result.intents, INTENT_MAX_COUNT, INTENT_MAX_CHARS),
    deleted_session: result.deleted_session === true,
    ...coerceRepairVerdict(result),
    ...(trust && { trust }),
  };
}

function coerceRepairVerdict({ repaired, base_version, version }: Fields) {
  if (typeof repaired !== "boolean") return {};
  return {
    repaired,
    ...(isCountedFromOne(base_version) && { base_version }),
    ...(isCountedFromOne(version) && { version }),
  };
}
