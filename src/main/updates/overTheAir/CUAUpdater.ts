import { within } from "../../base/time/timing.ts";
import { readCuaLastSeen } from "../../engine/version/lastSeen.ts";
import { rollbackFloor } from "../../engine/version/semver.ts";
import { bundledCuaVersion } from "../../engine/version/versionInfo.ts";
import { reportWatchtowerIncident } from "../../watchtower/incidents/reportIncident.ts";
import { isPackage, loadActiveSourceDirSync, readActive } from "./activeEngine.ts";
import { atBest, detectCuaDrift, updateFailureSlug } from "./failures.ts";
import { type CheckContext, type CuaCheckResult, runCheck } from "./runCheck.ts";
import { cuaOtaEnabled } from "./source.ts";

const CHECK_STALL_CEILING_MS = 5 * 60_000;
const FAILURE_REPORT_WINDOW_MS = 6 * 60 * 60_000;

/** Knows which engine the next child gets, runs one check at a time, and reports those that fail. */
export class CUAUpdater {
  /** Undefined until the pointer could be read. */
  #sourceDir: string | null | undefined;
  #brought = new Set<string>();
  /** The one check that may activate an engine. */
  #current: AbortController | null = null;
  #reportedAtMs = new Map<string, number>();
  #driftChecked = false;

  /** The folder that children start from; null where the program's own engine serves. */
  cachedActiveSourceDir(): string | null {
    atBest(() => {
      if (this.#sourceDir === undefined) this.#sourceDir = loadActiveSourceDirSync();
    });
    return this.#sourceDir && isPackage(this.#sourceDir) ? this.#sourceDir : null;
  }

  activeVersion(): string | null {
    // A stale pointer retires first.
    this.cachedActiveSourceDir();
    return atBest(readActive)?.version ?? null;
  }

  /** Never rejects. A check that stalls is given up: it ends its request, and activates nothing. */
  async checkAndApply(): Promise<CuaCheckResult> {
    if (this.#current) return { status: "skipped", reason: "already-running" };
    if (!cuaOtaEnabled()) return { status: "skipped", reason: "ota-disabled" };
    const current = new AbortController();
    const context: CheckContext = {
      phase: "fetch-manifest",
      manifestVersion: null,
      givenUp: current.signal,
      brought: this.#brought,
      onActive: ({ sourceDir, version }) => {
        this.#sourceDir = sourceDir;
        this.#brought.add(version);
      },
    };
    this.#current = current;
    const stalled: CuaCheckResult = { status: "error", reason: "stalled" };
    const result = await within(runCheck(context), CHECK_STALL_CEILING_MS, stalled);
    if (current.signal.aborted) return result;
    this.abandonCheck();
    if (result.status === "error") {
      this.#reportUpdateFailure(updateFailureSlug(result.reason, context.phase), context.manifestVersion);
    }
    return result;
  }

  /** The check that is going on activates nothing any more, and its failure is no engine's fault. */
  abandonCheck(): void {
    this.#current?.abort();
    this.#current = null;
  }

  /** Once, and before the first check, which would make the last sighting new again. */
  detectAndReportDrift(): void {
    if (this.#driftChecked) return;
    this.#driftChecked = true;
    const floor = rollbackFloor(this.activeVersion(), bundledCuaVersion());
    if (detectCuaDrift(readCuaLastSeen(), floor, Date.now())) report("cua_ota_stalled", "stalled");
  }

  #reportUpdateFailure(slug: string, version: string | null): void {
    if (Date.now() - (this.#reportedAtMs.get(slug) ?? -Infinity) < FAILURE_REPORT_WINDOW_MS) return;
    this.#reportedAtMs.set(slug, Date.now());
    report("cua_ota", slug, version ?? undefined);
  }
}

function report(lane: string, exceptionClass: string, cuaVersion?: string): void {
  reportWatchtowerIncident({ source: "tarnel", errorCode: "update_failure", lane, exceptionClass, cuaVersion });
}
