import { applyRecipe } from "../../fleet/recipes/applyRecipe.ts";
import { listShareableRecipes, readRecipe } from "../../fleet/recipes/store.ts";
import { installSkill, removeSkill } from "../../fleet/skills/install.ts";
import { listShareableSkills, listTaughtSkills, readSkill } from "../../fleet/skills/lists.ts";
import { syncFleetState } from "../../fleet/syncState.ts";
import { ackFleetEvents, peekFleetEvents } from "../../watchtower/fleetQueue.ts";
import { handle } from "../handle.ts";

export function handleFleetRequests(): void {
  handle({
    FLEET_PEEK_EVENTS: ({ max }) => peekFleetEvents(max),
    FLEET_ACK_EVENTS: ({ ids }) => ackFleetEvents(ids),
    FLEET_LIST_SHAREABLE_SKILLS: () => listShareableSkills(),
    LIST_TAUGHT_SKILLS: (options) => listTaughtSkills(options ?? {}),
    FLEET_READ_SKILL: ({ taskSignature, version }) => readSkill(taskSignature, version),
    FLEET_INSTALL_SKILL: ({ skillJson }) => installSkill(skillJson),
    FLEET_REMOVE_SKILL: ({ pmsId, taskId, expectedSha256 }) => removeSkill(pmsId, taskId, expectedSha256),
    FLEET_SYNC_STATE: ({ patch }) => syncFleetState(patch),
    FLEET_LIST_SHAREABLE_RECIPES: () => listShareableRecipes(),
    FLEET_READ_RECIPE: ({ recipeId }) => readRecipe(recipeId),
    FLEET_APPLY_RECIPE: ({ recipeJson }) => applyRecipe(recipeJson),
  });
}
