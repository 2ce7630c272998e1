import { port } from "../../base/port.ts";

/** The version of the engine in use. */
export const runningEngineVersion = port<[], Promise<string | null>>(async () => null);

const CUA_VERSION_TTL_MS = 60_000;

let version: string | undefined;
let askedAt = Number.NEGATIVE_INFINITY;
let asking = false;

/** The engine's version as last heard. An incident never waits for it: the first one after start goes without. */
export function cachedEngineVersion(): string | undefined {
  if (!asking && performance.now() - askedAt >= CUA_VERSION_TTL_MS) void refresh();
  return version;
}

async function refresh(): Promise<void> {
  asking = true;
  try {
    version = (await runningEngineVersion()) ?? undefined;
  } catch {
    // The version last heard still says more than none.
  } finally {
    askedAt = performance.now();
    asking = false;
  }
}
