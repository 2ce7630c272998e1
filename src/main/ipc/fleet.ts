import { applyRecipe } from "../fleet/recipes/applyRecipe.ts";
import { listShareableRecipes, readRecipe } from "../fleet/recipes/store.ts";
import { ackFleetEvents, peekFleetEvents } from "../watchtower/fleetQueue.ts";
import { handle } from "./handle.ts";

export function handleFleetRequests(): void {
  handle({
    FLEET_PEEK_EVENTS: ({ max }) => peekFleetEvents(max),
    FLEET_ACK_EVENTS: ({ ids }) => ackFleetEvents(ids),
    FLEET_LIST_SHAREABLE_RECIPES: () => listShareableRecipes(),
    FLEET_READ_RECIPE: ({ recipeId }) => readRecipe(recipeId),
    FLEET_APPLY_RECIPE: ({ recipeJson }) => applyRecipe(recipeJson),
  });
}
