import { once } from "node:events";
import { createServer } from "node:net";
import type { TestProject } from "vitest/node";
import { type DatabaseServer, startDatabaseServer } from "./server.ts";

declare module "vitest" {
  interface ProvidedContext {
    databaseDoor: number;
  }
}

/**
 * One database server for all test files of a run. It starts when the first of them knocks, so that a run without
 * database tests pays nothing.
 */
export default async function shareServer(project: TestProject): Promise<() => Promise<void>> {
  let server: Promise<DatabaseServer> | undefined;
  const door = createServer(async (visitor) => {
    server ??= startDatabaseServer();
    const answer = await server.then(
      ({ login }) => ({ login }),
      (error: Error) => ({ error: error.message }),
    );
    visitor.end(JSON.stringify(answer));
  }).listen(0, "127.0.0.1");
  await once(door, "listening");
  project.provide("databaseDoor", (door.address() as { port: number }).port);
  return async () => {
    door.close();
    await server?.then(
      ({ stop }) => stop(),
      () => {},
    );
  };
}
