// What a technician may ask the practice's model. The calls are scripted; what it then says comes from the tools' answers.

import type { RecipeFix } from "../../../../../src/main/fleet/recipes/recipe.ts";
import type { Play } from "./play.ts";
import { call, type Reply } from "./reply.ts";

/** A fix for Open Dental, as the model proposes it. */
export function proposal(fix: RecipeFix, reason: string, pms_id = "opendental"): Reply {
  const failure_code = "anchor_not_found";
  const quirk_signature = `${pms_id}::${failure_code}`;
  const recipe = { schema: "recipe/v1", recipe_id: crypto.randomUUID(), pms_id, failure_code, quirk_signature, fix };
  return call("propose_fix", { recipe_json: JSON.stringify(recipe), reason });
}

const knob = (key: string, value: string, reason: string) => proposal({ type: "env_tune", key, value }, reason);

const verdict = (result: { verified?: boolean; status?: string; detail?: string; error?: string }): Reply => ({
  says: result.verified
    ? "That cured it: the fix is verified. Retry the smoke test above, and the wizard will agree."
    : `No cure (${result.status ?? result.error}). ${result.detail ?? ""}`,
});

export const DOCTOR_PLAYS: Play[] = [
  {
    question: "Find out what is wrong, and fix it",
    rounds: [
      () => call("read_recent_cua_log", { lines: 5 }, "I'll read what the agent thought, then measure."),
      () => call("probe_uia_coverage", { pms_id: "opendental" }),
      ({ controls, recommended_mode, error }) =>
        recommended_mode === "vlm-only"
          ? knob(
              "CORVANE_PERCEPTION_MODE",
              "vlm-only",
              `Open Dental shows the agent only ${controls} controls. Let it work from the picture instead.`,
            )
          : { says: error ?? `The agent sees ${controls} controls of Open Dental. I find nothing to mend.` },
      verdict,
    ],
  },
  {
    question: "Would a slower mouse help?",
    rounds: [() => knob("CORVANE_MOUSE_SPEED_MULT", "2.0", "A slow software may miss quick clicks."), verdict],
  },
  {
    question: "Which windows are open?",
    rounds: [
      () => call("list_visible_windows", {}),
      ({ list = [], error }) => ({ says: error ?? list.map(({ title }: { title: string }) => title).join("\n") }),
    ],
  },
  {
    question: "Run the smoke test again",
    rounds: [
      () => call("retry_doctor_step", { phase: "smoke_test", reason: "The failure may have passed." }),
      ({ applied, reason }) => ({
        says: applied ? "It has run. The wizard shows how it went." : `Not run: ${reason}.`,
      }),
    ],
  },
];
