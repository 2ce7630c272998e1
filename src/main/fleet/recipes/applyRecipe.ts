/** Applies a recipe that came from another clinic, and keeps it only when the smoke test shows that it does no harm. */

import type { ApplyRecipeResult } from "../../../shared/channels/upkeep/fleet.ts";
import { parseJson } from "../../../shared/json.ts";
import { canSmokeTest, smokeTestAdapterById } from "../../adapters/connection/smokeTest.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import { pause } from "../../base/time/timing.ts";
import { MAX_CHECKS, RETRY_MS, whyBusy } from "../quietMoment.ts";
import { inTurn, isOverruledOnScreen, type PreparedFix, queueFixOutcome, type SettableFix, withFix } from "./fixes.ts";
import { validateRecipe } from "./recipe.ts";

/** A test that failed with such words says nothing of the fix. */
const MACHINERY_TROUBLE = /spawn|ENOENT|EPIPE|ECONN|timed?\s*out|python|corvane-cua|failed to run|not installed/i;

/** A further practice software is not opened to other clinics' fixes just by being served. */
const TAKES_RECIPES = ["opendental", "dentrix", "eaglesoft", "abeldent", "medesync"];

/** Never rejects. What the recipe says of its own trust counts for nothing. */
export async function applyRecipe(recipeJson: string): Promise<ApplyRecipeResult> {
  const input = parseJson(recipeJson);
  if (input === undefined) return refused("recipe json did not parse");
  const checked = validateRecipe(input);
  if (!checked.ok) return refused(`invalid recipe: ${checked.error}`);
  const { pms_id, failure_code, quirk_signature, pms_version, fix } = checked.recipe;
  if (!quirk_signature.startsWith(`${pms_id}::${failure_code}`)) {
    return refused("quirk_signature does not match pms_id::failure_code");
  }
  if (!adapterForRecipes(pms_id)) return noAdapter(pms_id);
  if (fix.type === "skill_ref") {
    return refused(
      "skill_ref recipe references a fleet skill by signature — pull + install it via the skill-share path, not applyRecipe",
    );
  }
  const changedPms = fix.type === "profile_override" ? fix.pms_id : pms_id;
  const adapterId = adapterForRecipes(changedPms);
  if (!adapterId) return noAdapter(changedPms);
  if (fix.type === "profile_override" && pms_version !== null && pms_version !== getKnownPmsVersion(changedPms)) {
    return refused(
      `recipe targets pms_version '${pms_version}' but this Tarnel has no local version signal — not applying a versioned override unconfirmed`,
    );
  }
  for (let checks = 1; ; checks += 1) {
    // To prepare it once more starts the engine. It asks in turn, or another fix's test would pass for a visit.
    const busy = checks > 1 && (await inTurn(async () => whyBusy()));
    const end = busy || (await withFix(fix, (prepared) => tryFix(fix, prepared, adapterId, pms_id)));
    if (typeof end !== "string") return end;
    if (checks === MAX_CHECKS) return notInForce(`apply failed: ${end}`);
    await pause(RETRY_MS);
  }
}

/** None is known well enough to lay an override over it: what an executable says of itself only stamps receipts. */
export function getKnownPmsVersion(_pmsId: string): string | null {
  return null;
}

/** Answers why it has to wait, with nothing set. */
async function tryFix(
  fix: SettableFix,
  prepared: PreparedFix | string,
  adapterId: string,
  recipePmsId: string,
): Promise<ApplyRecipeResult | string> {
  const isKnob = fix.type === "env_tune";
  if (typeof prepared === "string") return notInForce(`apply failed: ${prepared}`);
  if (prepared.inForce) {
    return notInForce(`${isKnob ? "env knob already set" : "profile override already present"} — nothing to apply`);
  }
  const canTest = canSmokeTest(adapterId) && !isOverruledOnScreen(fix);
  const busy = canTest && whyBusy();
  if (busy) return busy;
  const set = await prepared.set();
  if (!set.ok) return notInForce(`apply failed: ${set.detail}`);

  const note = isKnob ? `set ${fix.key} (in-memory override)` : "applied profile override";
  if (!canTest) return inForce(`${note}; applied without a smoke test`);
  const test = await smokeTestAdapterById(adapterId);
  if (test.ok) {
    queueFixOutcome("fix_applied", recipePmsId);
    const passed = "applied preventively — local smoke test passed (do-no-harm proven, not a verified resolution)";
    return { ...inForce(`${note}; ${passed}`), verified: true };
  }

  const back = await prepared.takeBack();
  queueFixOutcome(back.ok ? "fix_reverted" : "unresolved", recipePmsId);
  const why = test.detail || test.headline || "no data";
  const failure = `${note}; re-verify ${MACHINERY_TROUBLE.test(why) ? "could not run" : "failed"} (${why})`;
  return back.ok ? notInForce(`${failure} — reverted`) : inForce(`${failure} — could not be reverted (${back.detail})`);
}

function adapterForRecipes(pmsId: string): string | null {
  return TAKES_RECIPES.includes(pmsId) ? adapterRegistry.resolveAdapterIdForPms(pmsId) : null;
}

function noAdapter(pmsId: string): ApplyRecipeResult {
  return refused(`no adapter on this machine for pms '${pmsId}'`);
}

function refused(detail: string): ApplyRecipeResult {
  return { applied: false, verified: false, signature_matched: false, detail };
}

function notInForce(detail: string): ApplyRecipeResult {
  return { applied: false, verified: false, signature_matched: true, detail };
}

function inForce(detail: string): ApplyRecipeResult {
  return { applied: true, verified: false, signature_matched: true, detail };
}
