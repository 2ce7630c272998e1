/*
 * Starts a local HTTPS server that answers for several release areas at once. The certificate
 * comes first, then the listening socket, then the origin built from the port it was given,
 * because each area is constructed with that origin. The areas' routes and build settings are
 * merged into single objects, and the caller gets the settings along with the areas, the log of
 * requests and a way to stop.
 */
import { once } from "node:events";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import type { BuildSettings } from "../../../src/main/base/buildSettings.ts";
import type { Routes, ServerArea } from "../webApp/routes/route.ts";
import { serve } from "../webApp/serve.ts";
import { makeCertificate } from "./authority.ts";
import { EngineReleases } from "./EngineReleases.ts";
import { ProgramReleases } from "./ProgramReleases.ts";

export type UpdateServer = Awaited<ReturnType<typeof startUpdateServer>>;

/** The maker's update server, over HTTPS on this computer. A program trusts it by `authorityFile`, which lies in `folder`. */
export async function startUpdateServer(folder: string) {
  const { key, cert, authorityFile } = await makeCertificate(folder);
  // Port 0 has the system pick a free port, so the number can be read only after the listening
  // event.
  const server = createServer({ key, cert, keepAliveTimeout: 0 }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const origin = `https://localhost:${(server.address() as AddressInfo).port}`;

  const areas = {
    engine: new EngineReleases(origin),
    program: new ProgramReleases(origin, folder),
  };

  const all: ServerArea[] = Object.values(areas);
  const routes: Routes = Object.assign({}, ...all.map((area) => area.routes));
  const buildSettings: Partial<BuildSettings> = Object.assign({}, ...all.map((area) => area.buildSettings));
  /** The path of every request that reached it. */
  const requests: string[] = [];
  server.on("request", (incoming, outgoing) => {
    const url = new URL(origin + incoming.url);
    requests.push(url.pathname);
    serve(routes, url, incoming, outgoing).catch(() => outgoing.destroy());
  });
  // The close callback waits for open connections, so they are cut right after; otherwise one
  // still in use would hold up the promise.
  const stop = () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      server.closeAllConnections();
    });
  return { ...areas, origin, authorityFile, buildSettings, requests, stop };
}
