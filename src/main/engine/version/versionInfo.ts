/** Which engine runs. Read afresh at every question, since an update may come between two runs. */

import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { CuaVersionInfo } from "../../../shared/channels/upkeep/updates.ts";
import { activeEngineVersion } from "../ports.ts";
import { engineCheckout, resolveCUARuntime } from "../process/runtime.ts";
import { type CuaLastSeen, readCuaLastSeen } from "./lastSeen.ts";
import { resolveRunningCua, semverGreater, TARNEL_CUA_ENGINE_API } from "./semver.ts";

/** The gate of every feature that needs a certain engine. An unknown version keeps it shut. */
export function engineAtLeast(minimum: string): boolean {
  const { running } = getCuaVersionInfo();
  return running !== null && (running === minimum || semverGreater(running, minimum));
}

/** Never throws: what can't be read counts as absent. */
export function getCuaVersionInfo(): CuaVersionInfo {
  const bundled = bundledCuaVersion();
  const { version: running, source } = resolveRunningCua(orNull(activeEngineVersion), bundled);
  const seen = readCuaLastSeen();
  const updateAvailable = seen !== null && running !== null && semverGreater(seen.version, running);
  return {
    running,
    source,
    bundled,
    latest: seen?.version ?? null,
    updateAvailable,
    heldBackReason: updateAvailable && !seen.compatible ? whyHeldBack(seen) : null,
  };
}

/** The version of the engine that came with the program. */
export function bundledCuaVersion(): string | null {
  return orNull(() => versionIn(runtimeSource())) ?? orNull(() => versionIn(join(engineCheckout(), "src")));
}

function runtimeSource(): string {
  const { python, pyPath } = resolveCUARuntime();
  return pyPath[0] ?? join(dirname(python), "..", "..", "src");
}

function versionIn(source: string): string | null {
  const text = readFileSync(join(source, "corvane_cua", "__init__.py"), "utf8");
  return /__version__\s*=\s*(["'])([^"']+)\1/.exec(text)?.[2] ?? null;
}

function whyHeldBack({ engineApi, minTarnelVersion }: CuaLastSeen): string {
  const need = engineApi > TARNEL_CUA_ENGINE_API ? `engine API ${engineApi}` : `requires ${minTarnelVersion}+`;
  return `needs a newer Tarnel (${need})`;
}

function orNull(read: () => string | null): string | null {
  try {
    return read();
  } catch {
    return null;
  }
}
