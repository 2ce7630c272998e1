/** Which of two versions is the newer one, and so which engine runs. */

import type { CuaVersionInfo } from "../../../shared/channels/upkeep/updates.ts";

/** The level of the engine's interface that this program speaks; an engine that needs a higher one is held back. */
export const TARNEL_CUA_ENGINE_API = 1;

/** A version with a hyphen comes before the same one without; what follows the hyphen is not compared. */
export function cmpSemver(a: string, b: string): -1 | 0 | 1 {
  const others = ranksOf(b);
  for (const [at, rank] of ranksOf(a).entries()) {
    const other = others[at] ?? 0;
    if (rank !== other) return rank > other ? 1 : -1;
  }
  return 0;
}

export function semverGreater(a: string, b: string): boolean {
  return cmpSemver(a, b) > 0;
}

/** The engine that came over the air runs, unless the program has since brought a newer one. */
export function resolveRunningCua(
  overTheAir: string | null,
  bundled: string | null,
): { version: string | null; source: CuaVersionInfo["source"] } {
  if (overTheAir && !(bundled && semverGreater(bundled, overTheAir))) return { version: overTheAir, source: "ota" };
  return bundled ? { version: bundled, source: "bundled" } : { version: null, source: "unknown" };
}

/** What an offered engine must be newer than: the engine never steps back. */
export function rollbackFloor(overTheAir: string | null, bundled: string | null): string | null {
  return overTheAir && (!bundled || semverGreater(overTheAir, bundled)) ? overTheAir : bundled;
}

function ranksOf(version: string): number[] {
  const parts = version.replace(/[-+].*/s, "").split(".");
  const numbers = [0, 1, 2].map((at) => Number(/^\d+/.exec(parts[at] ?? "")?.[0] ?? 0));
  return [...numbers, version.includes("-") ? 0 : 1];
}
