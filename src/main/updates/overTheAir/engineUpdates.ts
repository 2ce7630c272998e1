// New engines come over the air, apart from the program: this is what the rest of it asks about them.
import { log, messageOf } from "../../base/log.ts";
import { every } from "../../base/time/timing.ts";
import { CUAUpdater } from "./CUAUpdater.ts";
import type { CuaCheckResult } from "./runCheck.ts";
import { whyOtaIsOff } from "./source.ts";

const CUA_CHECK_EVERY_MS = 30 * 60_000;

const WHY_OFF = {
  "ota-disabled":
    "disabled by CORVANE_CUA_UPDATE_DISABLED — the engine on PYTHONPATH stays whatever is installed/checked out (dev-box setting).",
  "signing-key-unconfigured":
    "DISABLED: a manifest URL is set but the signing public key is not configured. Build Tarnel with the build setting cuaUpdatePublicKeyPem to enable signed CUA updates.",
};

const updater = new CUAUpdater();

export function getCUAUpdater(): CUAUpdater {
  return updater;
}

/** An engine that is active stays so, also when updates are switched off. */
export function getActiveCUASourceDir(): string | null {
  return updater.cachedActiveSourceDir();
}

export function activeVersion(): string | null {
  return updater.activeVersion();
}

export function checkForCUAUpdatesInBackground(): void {
  const off = whyOtaIsOff();
  if (off === "ota-not-configured") return;
  if (off) {
    log("cua-update", WHY_OFF[off]);
    return;
  }
  void checkNow();
  every(CUA_CHECK_EVERY_MS, checkNow);
}

/** Before the program ends its children, a self-test among them. */
export function abandonEngineCheck(): void {
  updater.abandonCheck();
}

/** Never rejects. */
export async function checkNow(): Promise<CuaCheckResult> {
  const off = whyOtaIsOff();
  if (off) return { status: "skipped", reason: off };
  let result: CuaCheckResult;
  try {
    updater.detectAndReportDrift();
    result = await updater.checkAndApply();
  } catch (error) {
    result = { status: "error", reason: messageOf(error).slice(0, 300) };
  }
  // A validator and a self-test speak in several lines, and the main log keeps only those with a tag.
  const line = "reason" in result ? `${result.status}: ${result.reason.replace(/\s+/g, " ")}` : checkSummary(result);
  log("cua-update", line);
  return result;
}

/** A check's result in a few words, for whoever asked for it. */
export function checkSummary(result: CuaCheckResult): string {
  if ("reason" in result) return `${result.status} (${result.reason})`;
  return result.status === "applied" ? `applied ${result.version}` : result.status;
}
