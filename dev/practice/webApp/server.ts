import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import type { BuildSettings } from "../../../src/main/base/buildSettings.ts";
import { AccountRoutes } from "./routes/account.ts";
import { doctorRoutes } from "./routes/doctor.ts";
import { FleetService } from "./routes/fleet/FleetService.ts";
import { learningRoutes } from "./routes/learning.ts";
import { ModelService } from "./routes/model/ModelService.ts";
import { pageRoutes } from "./routes/page.ts";
import type { Practice, Routes, ServerArea } from "./routes/route.ts";
import { SpeechService } from "./routes/SpeechService.ts";
import { SupportRoutes } from "./routes/support.ts";
import { TextMessageService } from "./routes/textMessages.ts";
import { todayRoutes } from "./routes/today.ts";
import { updateRoutes } from "./routes/updates.ts";
import { visitRoutes } from "./routes/visit.ts";
import { serve } from "./serve.ts";

/** Where `npm start` serves the practice, when nobody else does. */
export const USUAL_PORT = 4319;

export type PracticeWebApp = Awaited<ReturnType<typeof startWebApp>>;

/** The clinic's web app in small, with the outside services that Tarnel talks to. One file of routes an area. */
export async function startWebApp(port = 0) {
  // Idle lines stay open: a busy visitor may be just about to ask on one.
  const server = createServer({ keepAliveTimeout: 0 }).listen(port, "127.0.0.1");
  await once(server, "listening");
  const origin = `http://localhost:${(server.address() as AddressInfo).port}`;
  const practice: Practice = { origin, home: "", engineHome: "", database: null, deploymentId: "deployment-1" };
  const page = await pageRoutes(practice);

  const areas = {
    account: new AccountRoutes(),
    fleet: new FleetService(practice),
    learning: learningRoutes(practice),
    doctor: doctorRoutes(practice),
    model: new ModelService(practice),
    phones: new TextMessageService(practice),
    speech: new SpeechService(practice),
    support: new SupportRoutes(),
    today: todayRoutes(practice),
    updates: updateRoutes(practice),
    visit: visitRoutes(practice),
  };

  const all: ServerArea[] = [...Object.values(areas), page];
  const routes: Routes = Object.assign({}, ...all.map((area) => area.routes));
  const buildSettings: Partial<BuildSettings> = Object.assign(
    // A service that the practice doesn't offer answers "not found" here. The real one is never asked.
    { developmentOrigin: origin },
    ...all.map((area) => area.buildSettings),
  );
  /** Every request that reached it. */
  const requests: { method: string; path: string; headers: IncomingMessage["headers"] }[] = [];
  server.on("request", (incoming, outgoing) => {
    const url = new URL(origin + incoming.url);
    requests.push({ method: incoming.method ?? "", path: url.pathname, headers: incoming.headers });
    serve(routes, url, incoming, outgoing).catch(() => outgoing.destroy());
  });
  server.on("upgrade", (incoming, line, head) =>
    areas.speech.upgrade(
      incoming,
      line.on("error", () => {}),
      head,
    ),
  );
  const stop = () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      server.closeAllConnections();
      areas.speech.hangUp();
    });
  return Object.assign(practice, areas, { buildSettings, requests, stop, [Symbol.asyncDispose]: stop });
}
