import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import type { BuildSettings } from "../../../src/main/base/buildSettings.ts";
import { messageOf } from "../../../src/main/base/log.ts";
import { AccountRoutes } from "./routes/account.ts";
import { pageRoutes } from "./routes/page.ts";
import type { Practice, Routes, ServerArea } from "./routes/route.ts";
import { SupportRoutes } from "./routes/support.ts";
import { todayRoutes } from "./routes/today.ts";

/** Where `npm start` serves the practice, when nobody else does. */
export const USUAL_PORT = 4319;

export type PracticeWebApp = Awaited<ReturnType<typeof startWebApp>>;

/** The clinic's web app in small, with the outside services that Tarnel talks to. One file of routes an area. */
export async function startWebApp(port = 0) {
  const page = await pageRoutes();
  const server = createServer().listen(port, "127.0.0.1");
  await once(server, "listening");
  const origin = `http://localhost:${(server.address() as AddressInfo).port}`;
  const practice: Practice = { origin, engineHome: "", database: null };

  const areas = {
    account: new AccountRoutes(),
    support: new SupportRoutes(),
    today: todayRoutes(practice),
  };

  const all: ServerArea[] = [...Object.values(areas), page];
  const routes: Routes = Object.assign({}, ...all.map((area) => area.routes));
  const buildSettings: Partial<BuildSettings> = Object.assign(
    // A service that the practice doesn't offer answers "not found" here. The real one is never asked.
    { developmentOrigin: origin, textMessageOrigin: origin },
    ...all.map((area) => area.buildSettings),
  );
  /** Every request that reached it. */
  const requests: { method: string; path: string; headers: IncomingMessage["headers"] }[] = [];
  server.on("request", (incoming, outgoing) => {
    const url = new URL(origin + incoming.url);
    requests.push({ method: incoming.method ?? "", path: url.pathname, headers: incoming.headers });
    serve(routes, url, incoming, outgoing).catch(() => outgoing.destroy());
  });
  const stop = () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      server.closeAllConnections();
    });
  return Object.assign(practice, areas, { buildSettings, requests, stop, [Symbol.asyncDispose]: stop });
}

/** A body is sent as it comes, and one that fails breaks the connection off. */
async function serve(routes: Routes, url: URL, incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
  const { method = "GET" } = incoming;
  const hungUp = new AbortController();
  outgoing.once("close", () => hungUp.abort());
  const request = new Request(url, {
    method,
    headers: incoming.headers as Record<string, string>,
    body: method === "GET" || method === "HEAD" ? null : new Uint8Array(await buffer(incoming)),
    signal: hungUp.signal,
  });
  const response = await answer(routes, `${method} ${url.pathname}`, request);
  outgoing.writeHead(response.status, Object.fromEntries(response.headers)).flushHeaders();
  await pipeline(Readable.from(response.body ?? []), outgoing);
}

async function answer(routes: Routes, asked: string, request: Request): Promise<Response> {
  const above = Object.keys(routes).find((route) => route.endsWith("/*") && asked.startsWith(route.slice(0, -1)));
  const route = routes[asked] ?? routes[above ?? ""];
  try {
    return route ? await route(request) : new Response("Not found", { status: 404 });
  } catch (error) {
    return new Response(messageOf(error), { status: 500 });
  }
}
