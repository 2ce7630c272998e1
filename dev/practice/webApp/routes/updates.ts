import { type EngineRelease, versionAfter } from "../../updates/EngineReleases.ts";
import type { ProgramRelease } from "../../updates/ProgramReleases.ts";
import type { UpdateServer } from "../../updates/server.ts";
import type { Practice } from "./route.ts";

/** Which web app is live, and the buttons with which the page plays the maker. */
export function updateRoutes(practice: Practice) {
  const area = {
    /** Only an installed Tarnel has one. */
    server: null as UpdateServer | null,
    routes: {
      "HEAD /": () => new Response(null, { headers: { "x-appwrite-deployment-id": practice.deploymentId } }),
      "POST /practice/deployment": () => {
        practice.deploymentId = versionAfter(practice.deploymentId);
        return Response.json(practice.deploymentId);
      },
      "POST /practice/engine-release": async (request: Request): Promise<Response> =>
        Response.json(server().engine.publish((await request.json()) as EngineRelease)),
      "POST /practice/program-release": async (request: Request): Promise<Response> =>
        Response.json(server().program.publish((await request.json()) as ProgramRelease)),
      "POST /practice/withdrawal": (): Response => Response.json(server().program.withdraw()),
      "POST /practice/runtime-damage": (): Response => {
        server().program.damageRuntime();
        return Response.json(null);
      },
    },
  };
  function server(): UpdateServer {
    if (!area.server) throw new Error('Only an installed Tarnel takes updates: "npm start -- --installed".');
    return area.server;
  }
  return area;
}
