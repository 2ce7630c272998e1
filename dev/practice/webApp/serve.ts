import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { messageOf } from "../../../src/main/base/log.ts";
import type { Routes } from "./routes/route.ts";

/** A body is sent as it comes, and one that fails breaks the connection off. */
export async function serve(
  routes: Routes,
  url: URL,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
): Promise<void> {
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
