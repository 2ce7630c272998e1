import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { text } from "node:stream/consumers";
import { inject } from "vitest";
import type { TestProject } from "vitest/node";
import { buildProgram } from "../../dev/build.ts";

declare module "vitest" {
  interface ProvidedContext {
    buildDoor: number;
  }
}

/** Builds the program once for all test files of a run, when the first of them asks for it. */
export default async function shareBuild(project: TestProject): Promise<() => void> {
  let built: Promise<string> | undefined;
  project.onTestsRerun(async () => {
    built = undefined;
  });
  const door = createServer(async (visitor) => {
    built ??= buildProgram().then(() => "", String);
    visitor.end(await built);
  }).listen(0, "127.0.0.1");
  await once(door, "listening");
  project.provide("buildDoor", (door.address() as AddressInfo).port);
  return () => {
    door.close();
  };
}

export async function programIsBuilt(): Promise<void> {
  const fault = await text(connect(inject("buildDoor"), "127.0.0.1"));
  if (fault) throw new Error(fault);
}
