// Counts what became of the pictures behind the chrome, so that support can tell whether the glass works on a workstation.
import type { GlassMode } from "../../../shared/chrome/overlayState.ts";

const SLUG = /^[a-z0-9-]{1,40}$/;
/**
 * Once this many keys exist, a new reason is counted under "other", which may itself become the
 * thirteenth key.
 */
const FALLBACK_KEYS_MAX = 12;

/** Where a blank picture came from. */
export type BlankLane = "live" | "grab" | "agent" | "seed" | "page";

export interface HudDiagnostics {
  since: string;
  live: { sessions: number; sent: number; fallbacks: Record<string, number>; mismatch: number };
  blank: Record<BlankLane, number>;
  glass: GlassMode | null;
  motion: "reduced" | "full" | null;
}

/**
 * `fallbacks` has no prototype, so `in` finds only reasons that were counted. On a plain object
 * "constructor" would seem to be there from the start.
 */
const counts: HudDiagnostics = {
  since: new Date().toISOString(),
  live: { sessions: 0, sent: 0, fallbacks: Object.create(null), mismatch: 0 },
  blank: { live: 0, grab: 0, agent: 0, seed: 0, page: 0 },
  glass: null,
  motion: null,
};

export function getHudDiagnostics(): HudDiagnostics {
  // A deep copy: a reader who changes it leaves the counts as they are.
  return structuredClone(counts);
}

export function noteHudLiveSession(sent: number, fallback: string | null, mismatch = 0): void {
  const { live } = counts;
  live.sessions += 1;
  live.sent += amount(sent);
  live.mismatch += amount(mismatch);
  if (fallback === null) return;
  // A reason that already has a key goes on counting when the table is full.
  const hasRoom = fallback in live.fallbacks || Object.keys(live.fallbacks).length < FALLBACK_KEYS_MAX;
  const reason = SLUG.test(fallback) && hasRoom ? fallback : "other";
  live.fallbacks[reason] = (live.fallbacks[reason] ?? 0) + 1;
}

export function noteHudBlankFrames(lane: BlankLane, n = 1): void {
  counts.blank[lane] += amount(n);
}

export function noteHudGlass(glass: GlassMode): void {
  counts.glass = glass;
}

export function noteHudMotion(motion: "reduced" | "full"): void {
  counts.motion = motion;
}

function amount(n: number): number {
  // 2.9 counts as 2, -1 and NaN as 0, and 5,000,000 as 1,000,000. The cap holds for one call, not
  // for the sum.
  return Number.isFinite(n) && n > 0 ? Math.min(1_000_000, Math.floor(n)) : 0;
}
