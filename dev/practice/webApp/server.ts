import { readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import type { DatabaseLogin } from "../database/server.ts";

export interface PracticeWebApp extends AsyncDisposable {
  origin: string;
  /** Every request that reached it: the method, the path, and the headers. */
  requests: { method: string; path: string; headers: IncomingMessage["headers"] }[];
  /** What `GET /api/tarnel/env-switch-allowed` answers. */
  stagingAnswer: unknown;
  /** The login that the page saves in the program, so that nobody has to type it. */
  database: DatabaseLogin | null;
  stop(): Promise<void>;
}

const here = fileURLToPath(new URL(".", import.meta.url));
const html = readFileSync(`${here}page.html`);

/** The clinic's web app in small: one page that uses the page API as the real one does. */
export async function startWebApp(port = 0): Promise<PracticeWebApp> {
  const files = await bundle();
  const webApp: Omit<PracticeWebApp, "origin" | "stop" | typeof Symbol.asyncDispose> = {
    requests: [],
    stagingAnswer: { allowed: true },
    database: null,
  };
  const server = createServer((request, response) => {
    const path = URL.parse(request.url ?? "/", "http://localhost")?.pathname ?? "/";
    webApp.requests.push({ method: request.method ?? "", path, headers: request.headers });
    if (path === "/api/tarnel/env-switch-allowed") {
      response.setHeader("content-type", "application/json");
      response.end(JSON.stringify(request.headers.authorization ? webApp.stagingAnswer : { allowed: false }));
      return;
    }
    if (path === "/practice/database") {
      response.setHeader("content-type", "application/json");
      response.end(JSON.stringify(webApp.database));
      return;
    }
    const file = files.get(path);
    response.setHeader("content-type", file?.type ?? "text/html; charset=utf-8");
    response.end(file?.text ?? html);
  });
  await listen(server, port);
  const { port: taken } = server.address() as AddressInfo;
  const stop = () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      server.closeAllConnections();
    });
  return Object.assign(webApp, { origin: `http://localhost:${taken}`, stop, [Symbol.asyncDispose]: stop });
}

function listen(server: Server, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", resolve);
  });
}

async function bundle(): Promise<Map<string, { type: string; text: string }>> {
  const { outputFiles } = await build({
    entryPoints: [`${here}page.ts`, `${here}page.css`],
    outdir: here,
    bundle: true,
    write: false,
    format: "iife",
    target: "chrome140",
    logLevel: "warning",
  });
  return new Map(
    outputFiles.map(({ path, text }) => [
      `/${path.split(/[\\/]/).at(-1)}`,
      { type: path.endsWith(".css") ? "text/css" : "text/javascript; charset=utf-8", text },
    ]),
  );
}
