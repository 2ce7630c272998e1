import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { Area } from "../../Area.ts";
import { onPress, say, sayingFailure, tarnel } from "../../parts.ts";

const override = (patch: object) => ({ type: "profile_override", pms_id: "opendental", patch });

const SAMPLES: Record<string, object> = {
  "Open Dental calls its schedule Appts": override({ schedule_view_name: "Appts" }),
  "Open Dental is read by its picture alone": override({ perception_mode: "vlm-only" }),
  "The mouse moves at half its speed": { type: "env_tune", key: "CORVANE_MOUSE_SPEED_MULT", value: "0.5" },
};

/** Fixes from other clinics. The real web app applies them by itself. */
export function recipes(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Fix recipes</h2>
      <select id="recipe" aria-label="Sample recipe"></select>
      <button id="apply-recipe" type="button">Apply</button>
    </div>
    <p id="stored-recipes" class="soft"></p>
    <p id="recipes-status" role="status"></p>`);
  const [choice, status] = [byId<HTMLSelectElement>("recipe"), byId("recipes-status")];
  choice.append(...Object.keys(SAMPLES).map((name) => new Option(name)));
  area.troubleInNextRun("A recipe's smoke test fails", { fails: { reason: "element not found", at: "Appts" } });

  onPress(byId("apply-recipe"), status, async () => {
    say(status, "Trying it…");
    const quirk = { pms_id: "opendental", failure_code: "sample", quirk_signature: "opendental::sample" };
    const recipe = { schema: "recipe/v1", recipe_id: "sample", ...quirk, fix: SAMPLES[choice.value] };
    const { applied, detail } = await tarnel.fleetApplyRecipe(JSON.stringify(recipe));
    say(status, `${applied ? "Kept" : "Not applied"}: ${detail}`, !applied);
  });
  area.whenOpened(() =>
    sayingFailure(status, async () => {
      const stored = (await tarnel.fleetListShareableRecipes()).recipes.map(({ quirkSignature }) => quirkSignature);
      say(byId("stored-recipes"), `Verified here, and offered to other clinics: ${stored.join(", ") || "none"}.`);
    }),
  );
}
