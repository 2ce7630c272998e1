import type { WatchtowerErrorCode } from "./errorCodes.ts";
import { capFrames } from "./traceFrames.ts";

/** What is known of an engine run that failed. */
export interface FailedRun {
  exitCode: number | null;
  signal: string | null;
  timedOut: boolean;
  stderr: string;
  /** How often the agent acted on screen. */
  agentActionCount?: number;
  /** From the agent's last action to the moment when the run was ended. */
  msSinceLastAgentAction?: number;
}

export interface CuaFailureClassification {
  errorCode: WatchtowerErrorCode;
  escalationReason?: string;
  /** "<file>:<line>:<function>", outermost call first. */
  traceFrames: string[];
}

/** The end of the engine's standard error that is searched for reasons. */
export const CLASSIFY_STDERR_CAP_CHARS = 64 * 1024;
export const ACTIVE_AGENT_MIN_ACTIONS = 4;
export const ACTIVE_AGENT_IDLE_MS = 60_000;

/** Why an engine run failed, as far as its end and its last lines tell. */
export function classifyCuaFailure(run: FailedRun): CuaFailureClassification {
  const stderr = tail(run.stderr);
  const escalationReason = firstMatch(ESCALATION_MARKERS, stderr);
  return {
    errorCode: errorCodeOf(run, stderr),
    ...(escalationReason && { escalationReason }),
    traceFrames: tracebackFrames(stderr),
  };
}

/** What is left to say of a run whose engine has not named what stopped it. */
export function classifyResidualCuaFailure(run: FailedRun): WatchtowerErrorCode | undefined {
  const evidence = classifyStderrEvidence(tail(run.stderr));
  if (evidence) return evidence;
  if (run.timedOut) return "timeout";
  if (run.signal) return "killed";
  return run.exitCode === null ? "spawn_error" : undefined;
}

/** The error that the engine's last traceback ended with. */
export function exceptionClassFromStderr(stderr: string): string | undefined {
  const line = tail(stderr)
    .split("\n")
    .findLast((text) => /^\s*[A-Za-z_][\w.]*(?:Error|Exception)\b/.test(text));
  return line
    ?.trim()
    .replace(/[:\s].*$/s, "")
    .slice(0, 120);
}

function errorCodeOf(run: FailedRun, stderr: string): WatchtowerErrorCode {
  if (run.timedOut) return wasAgentDrivingUi(run) ? "agent_stuck" : "budget_abort";
  const code = firstMatch(STDERR_MARKERS, stderr) ?? classifyResidualCuaFailure(run) ?? "unknown";
  return code === "killed" ? "cua_dead" : code;
}

/** Whether the time ran out on an agent that was still getting somewhere. */
function wasAgentDrivingUi({ agentActionCount = 0, msSinceLastAgentAction = Infinity }: FailedRun): boolean {
  return agentActionCount >= ACTIVE_AGENT_MIN_ACTIONS && msSinceLastAgentAction <= ACTIVE_AGENT_IDLE_MS;
}

const CLINIC_CONFIG_HANDOFF = /^[ \t]*\[agentic\] [^\n]*\[clinic_config_handoff\]/im;

/** The engine's own words for what stopped it. The first that occurs counts. */
const STDERR_MARKERS: [WatchtowerErrorCode, RegExp][] = [
  ["pms_window_closed", /\[pms-window:closed\]/i],
  ["schedule_window_absent", /\[schedule-window:absent\]/i],
  ["clinic_config_handoff", CLINIC_CONFIG_HANDOFF],
  ["focus_refusal", /focus[ _-]?refus|refused[^\n]*focus|consecutive focus/i],
  ["focus_lost", /focus[ _-]?lost|lost (the )?focus|foreground (was )?lost/i],
  ["foreground_contention", /SetForegroundWindow\([^)]*\)\s*failed|\[focus\][^\n]*foreground is now/i],
  ["date_gate", /date[ _-]?gate|date[^\n]{0,40}not verified|schedule[^\n]{0,40}wrong date/i],
  ["contract_fail", /contract[ _-]?(fail|violat)|verifier[^\n]{0,40}fail/i],
  ["token_abort", /token[ _-]?abort|token (budget|limit)[^\n]{0,20}(hit|exceed)/i],
  ["budget_abort", /(wall.?clock|time) budget[^\n]{0,20}(hit|exceed)|budget[ _-]?abort/i],
  ["ask_user_timeout", /ask[ _-]?user[^\n]{0,30}time(d)?[ _-]?out/i],
  ["pms_not_found", /pms[ _-]?not[ _-]?found|no [^\n]{0,30}window found|isn't running/i],
  [
    "network",
    /ConnectionError|\b(?:ECONNREFUSED|ETIMEDOUT|ENOTFOUND)\b|getaddrinfo|APIConnectionError|Network is unreachable/i,
  ],
];

const ESCALATION_MARKERS: [string, RegExp][] = [
  ["clinic_config_handoff", CLINIC_CONFIG_HANDOFF],
  ["consecutive_focus_refusals", /\[agentic\] aborted after \d+ consecutive focus-gate refusals/i],
  ["focus_gate_refusal", /\[focus-gate:no-op\]/i],
  ["token_budget_exceeded", /\[agentic\] token budget exceeded/i],
  ["time_budget_exceeded", /\[agentic\] time budget exceeded/i],
];

function firstMatch<T>(markers: [T, RegExp][], stderr: string): T | undefined {
  return markers.find(([, pattern]) => pattern.test(stderr))?.[0];
}

const HTTP_STATUS_PATTERNS = [
  /HTTP\/\d(?:\.\d)?[^\S\r\n]+(\d{3})\b/g,
  /\bError code:[^\S\r\n]*(\d{3})\b/g,
  /\b(\d{3})[^\S\r\n]+(?:Client|Server)[^\S\r\n]+Error\b/g,
  /(?<![?&])\bstatus(?:[ _-]?code)?[^\S\r\n]*(?:[:=][^\S\r\n]*)?(\d{3})\b/gi,
];
const IMPORT_ERROR_RE = /\b(?:ModuleNotFoundError|ImportError)\b/g;
const SPAWN_ERROR_RE = /\bspawn\b[^\n]{0,200}\b(?:ENOENT|EACCES|EPERM|UNKNOWN)\b/g;

/** What the last trace of a technical failure says. A later success, such as a status 200, leaves none. */
function classifyStderrEvidence(stderr: string): WatchtowerErrorCode | undefined {
  let last: { at: number; code: WatchtowerErrorCode | undefined } = { at: -1, code: undefined };
  const scan = (pattern: RegExp, codeOf: (match: RegExpExecArray) => WatchtowerErrorCode | undefined) => {
    for (const match of stderr.matchAll(pattern)) {
      if (match.index >= last.at) last = { at: match.index, code: codeOf(match) };
    }
  };
  for (const pattern of HTTP_STATUS_PATTERNS) scan(pattern, ([, status]) => httpStatusSlug(Number(status)));
  scan(IMPORT_ERROR_RE, () => "runtime_import_error");
  scan(SPAWN_ERROR_RE, () => "spawn_error");
  return last.code;
}

function httpStatusSlug(status: number): WatchtowerErrorCode | undefined {
  if (status === 400) return "http_400_rejected";
  if (status === 401 || status === 403) return "http_401_403_auth";
  if (status === 429) return "http_429_rate_limited";
  return status >= 500 && status <= 599 ? "http_5xx_upstream" : undefined;
}

function tracebackFrames(stderr: string): string[] {
  const frames = stderr.split("\n").flatMap((line) => {
    const [, file, number, name] = /^\s*File "(.+?)", line (\d+), in (\S+)/.exec(line) ?? [];
    return file ? [`${file}:${number}:${name}`] : [];
  });
  return capFrames(frames);
}

function tail(stderr: string): string {
  return stderr.slice(-CLASSIFY_STDERR_CAP_CHARS);
}
