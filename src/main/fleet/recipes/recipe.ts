/** A recipe is a small fix for one quirk of one practice software. This is what it may hold, and no more. */

import { asText, isJsonObject, textOr } from "../../../shared/json.ts";
import { APPROVED_RUNTIME_ENV_KEYS } from "../../engine/process/overrides.ts";
import { isSegment, isSha256 } from "../forms.ts";

export interface Recipe {
  schema: "recipe/v1";
  recipe_id: string;
  pms_id: string;
  failure_code: string;
  /** The version that the fix was proved on. */
  pms_version: string | null;
  quirk_signature: string;
  trust: "verified" | "candidate";
  fix: RecipeFix;
  verification: { smoke_test_passed: boolean; verified_at: string | null; pms_version: string | null };
  provenance: { session_id?: string; note_code?: string };
  created_at: string;
}

export type RecipeFix =
  | { type: "env_tune"; key: string; value: string }
  | { type: "profile_override"; pms_id: string; patch: Record<string, string> }
  | { type: "skill_ref"; task_signature: string; content_sha256: string };

/** It names a file, so it holds no separator and begins with no full stop. */
export const RECIPE_ID_RE = /^[a-zA-Z0-9][a-zA-Z0-9._-]{0,35}$/;

const PROFILE_KEYS = [
  "title_bar_regex",
  "perception_mode",
  "demographics_selector",
  "schedule_view_name",
  "nav_back_button_hint",
];
/** They decide which tabs and addresses count as the practice software, and so where the engine may click. */
const CONTAINMENT_KEYS = ["web_tab_title_pattern", "web_app_url_pattern"];
const PERCEPTION_MODES = ["auto", "uia-first", "vlm-only"];

type Fields = Record<string, unknown>;

/** Tells the first thing that is wrong. What a recipe holds beyond its own fields is dropped. */
export function validateRecipe(input: unknown): { ok: true; recipe: Recipe } | { ok: false; error: string } {
  try {
    return { ok: true, recipe: readRecipe(input) };
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
}

function readRecipe(input: unknown): Recipe {
  demand(isJsonObject(input), "recipe must be an object");
  demand(input.schema === "recipe/v1", "schema must be recipe/v1");
  const verification = isJsonObject(input.verification) ? input.verification : {};
  const { session_id, note_code } = isJsonObject(input.provenance) ? input.provenance : ({} as Fields);
  return {
    schema: input.schema,
    recipe_id: wellFormed(input.recipe_id, "recipe_id", (id) => RECIPE_ID_RE.test(id)),
    pms_id: wellFormed(input.pms_id, "pms_id", isSegment),
    failure_code: wellFormed(input.failure_code, "failure_code", (code) => /^[a-z0-9_.-]{1,40}$/.test(code)),
    pms_version: (input.pms_version ?? null) === null ? null : asText(input.pms_version),
    quirk_signature: wellFormed(input.quirk_signature, "quirk_signature", ({ length }) => length <= 200),
    trust: input.trust === "verified" ? "verified" : "candidate",
    fix: readFix(input.fix),
    verification: {
      smoke_test_passed: verification.smoke_test_passed === true,
      verified_at: textOr(verification.verified_at, null),
      pms_version: textOr(verification.pms_version, null),
    },
    provenance: {
      ...(typeof session_id === "string" && { session_id }),
      ...(typeof note_code === "string" && { note_code }),
    },
    created_at: textOr(input.created_at, new Date().toISOString()),
  };
}

function readFix(fix: unknown): RecipeFix {
  demand(isJsonObject(fix), "fix must be an object");
  const { type, value } = fix;
  if (type === "env_tune") {
    const key = asText(fix.key);
    demand(APPROVED_RUNTIME_ENV_KEYS.includes(key), `env_tune key '${key}' is not an allowed knob`);
    demand(typeof value === "string", "env_tune value must be a string");
    demand(/^[^\n\0]{0,200}$/.test(value), "env_tune value contains forbidden characters or exceeds 200 chars");
    return { type, key, value };
  }
  if (type === "profile_override") {
    return { type, pms_id: wellFormed(fix.pms_id, "profile_override pms_id", isSegment), patch: readPatch(fix.patch) };
  }
  demand(type === "skill_ref", `unknown fix.type: ${asText(type)}`);
  const task_signature = wellFormed(fix.task_signature, "skill_ref task_signature", ({ length }) => length <= 160);
  const content_sha256 = asText(fix.content_sha256);
  demand(isSha256(content_sha256), "skill_ref content_sha256 is not a sha256 hex");
  return { type, task_signature, content_sha256 };
}

function readPatch(given: unknown): Record<string, string> {
  demand(isJsonObject(given), "patch must be an object");
  const patch: Record<string, string> = {};
  for (const [key, value] of Object.entries(given)) {
    demand(
      !CONTAINMENT_KEYS.includes(key),
      `patch carries containment field '${key}' — web tab/url patterns can widen the foreground allowlist and are not shareable`,
    );
    demand(PROFILE_KEYS.includes(key), `patch has disallowed key '${key}'`);
    demand(typeof value === "string", `patch.${key} must be a string`);
    demand(value.length <= 2000, `patch.${key} exceeds 2000 chars`);
    patch[key] = value;
  }
  const { perception_mode = "auto", title_bar_regex = "" } = patch;
  demand(PERCEPTION_MODES.includes(perception_mode), "patch.perception_mode must be auto|uia-first|vlm-only");
  demand(compiles(title_bar_regex), "patch.title_bar_regex does not compile as a regex");
  return patch;
}

/** Only the engine ever runs the expression. */
function compiles(expression: string): boolean {
  try {
    return Boolean(new RegExp(expression));
  } catch {
    return false;
  }
}

function wellFormed(value: unknown, name: string, holds: (text: string) => boolean): string {
  const text = asText(value);
  demand(text !== "" && holds(text), `${name} is malformed`);
  return text;
}

function demand(holds: boolean, refusal: string): asserts holds {
  if (!holds) throw new Error(refusal);
}
