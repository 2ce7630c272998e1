import { type EngineWishes, wishForNextRun } from "../../engine/wishes.ts";
import type { Practice, ServerArea } from "./route.ts";

/** What the page needs to reach the practice software: the database's login, and a say in the engine's next run. */
export function todayRoutes(practice: Practice): ServerArea {
  return {
    routes: {
      "GET /practice/database": () => Response.json(practice.database),
      "POST /practice/next-run": async (request) => {
        wishForNextRun(practice.engineHome, (await request.json()) as EngineWishes);
        return Response.json(null);
      },
    },
  };
}
