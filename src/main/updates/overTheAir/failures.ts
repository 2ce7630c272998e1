// What the maker hears when an engine doesn't arrive.
import type { CuaLastSeen } from "../../engine/version/lastSeen.ts";
import { semverGreater } from "../../engine/version/semver.ts";

const DRIFT_STALE_AFTER_MS = 3 * 60 * 60_000;

const PHASE_FALLBACK_SLUG = {
  "fetch-manifest": "download",
  gates: "bad_manifest",
  download: "download",
  extract: "unsafe_bundle",
  smoke: "smoke_test",
  activate: "activate",
};
export type CheckPhase = keyof typeof PHASE_FALLBACK_SLUG;

/** The first that fits. */
const SLUGS: [RegExp, string][] = [
  [/^stalled$/, "stalled"],
  [/^smoke test failed/, "smoke_test"],
  [/^unsafe bundle/, "unsafe_bundle"],
  [/^(bad manifest|bad bundleUrl$|bundleUrl host)/, "bad_manifest"],
  [/^manifest signature invalid$/, "bad_signature"],
  [/^bundle sha256 mismatch$/, "sha256"],
  [/^bundle missing corvane_cua/, "structure"],
  [/^(activated dir escaped versions root|active\.json unreadable)$/, "activate"],
  [/^HTTP \d{3}\b|^no response body$|exceeds cap|refusing non-https|refusing redirect|body read stalled/i, "download"],
  [/fetch|network|socket|abort|econn|etimedout|enotfound|getaddrinfo/i, "download"],
];

export function updateFailureSlug(reason: string, phase: CheckPhase): string {
  return SLUGS.find(([pattern]) => pattern.test(reason))?.[1] ?? PHASE_FALLBACK_SLUG[phase];
}

/** An engine that this program could run was seen hours ago, and still doesn't run. */
export function detectCuaDrift(lastSeen: CuaLastSeen | null, floor: string | null, nowMs: number): boolean {
  if (!lastSeen?.compatible || !floor || !semverGreater(lastSeen.version, floor)) return false;
  return nowMs - Date.parse(lastSeen.seenAt) >= DRIFT_STALE_AFTER_MS;
}

/** For what an update can do without: null when it fails. */
export function atBest<T>(work: () => T): T | null {
  try {
    return work();
  } catch {
    return null;
  }
}
