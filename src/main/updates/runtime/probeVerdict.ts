// What counts as a damaged runtime. A virus scanner in the way, or a slow morning, is no reason to reinstall.

export type ProbeVerdict = "ok" | "fail" | "timeout" | "blocked" | "unclear";

/** What one probe saw. */
export interface ProbeOutcome {
  missingRuntime?: boolean;
  timedOut?: boolean;
  /** Why the interpreter didn't start. */
  errorCode?: string;
  /** Its file is no Windows program. */
  badImage?: boolean;
  exitCode?: number | null;
  stderr?: string;
}

/** Windows' "a library was not found" and "invalid image format". */
const PROBE_DAMAGE_EXIT_CODES = [0xc0000135, 0xc000007b];
/** What one version of Node or another calls a file that Windows won't run. */
const NOT_RUN_CODES = ["UNKNOWN", "EFTYPE"];
const PROBE_DAMAGE_EVIDENCE_RE = /\b(?:ModuleNotFoundError|ImportError)\b|Fatal Python error/;

export function classifyProbeOutcome(seen: ProbeOutcome): ProbeVerdict {
  const { errorCode, exitCode, stderr = "" } = seen;
  if (seen.missingRuntime) return "fail";
  if (seen.timedOut) return "timeout";
  if (errorCode) {
    return errorCode === "ENOENT" || (NOT_RUN_CODES.includes(errorCode) && seen.badImage) ? "fail" : "blocked";
  }
  if (exitCode === 0) return "ok";
  if (typeof exitCode === "number" && PROBE_DAMAGE_EXIT_CODES.includes(exitCode >>> 0)) return "fail";
  return PROBE_DAMAGE_EVIDENCE_RE.test(stderr) ? "fail" : "unclear";
}

/** Only a clear probe says anything of the runtime. */
export function probeVerdictKind(verdict: ProbeVerdict): "healthy" | "damaged" | "unknown" {
  if (verdict === "ok") return "healthy";
  return verdict === "fail" ? "damaged" : "unknown";
}

/** It takes two probes that agree to call the runtime damaged. */
export function judgePair(first: ProbeVerdict, second: ProbeVerdict): ProbeVerdict {
  return second === "fail" && first !== "fail" ? "unclear" : second;
}

export function peHeaderLooksValid(head: Buffer): boolean {
  if (head.length < 64 || head.toString("latin1", 0, 2) !== "MZ") return false;
  const at = head.readInt32LE(0x3c);
  return at >= 0 && head.toString("latin1", at, at + 4) === "PE\0\0";
}

export function importErrorNamesEnginePackage(stderr: string): boolean {
  return /\bNo module named ['"]corvane_cua['"]/.test(stderr);
}
