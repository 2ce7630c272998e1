import { addWishes } from "../../engine/wishes.ts";
import type { Practice, ServerArea } from "./route.ts";

/** Breaks the engine in a way that the Doctor can mend, or makes it whole again. */
export function doctorRoutes(practice: Practice): ServerArea {
  return {
    routes: {
      "POST /practice/engine-broken": async (request) => {
        addWishes(practice.engineHome, { seesNoControls: (await request.json()) === true });
        return Response.json(null);
      },
    },
  };
}
