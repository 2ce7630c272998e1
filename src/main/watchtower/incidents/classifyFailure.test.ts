/*
 * Pins down which cause wins when a failed engine run shows several. Each row changes a run that
 * ended with exit code 1 and silent stderr, and expects one code from the full classifier or from
 * the residual one, which ignores the engine's own markers. The last two tests follow stack frames
 * and the exception class out of raw text, including the limits on how many frames are kept.
 */
import { expect, test } from "vitest";
import {
  classifyCuaFailure,
  classifyResidualCuaFailure,
  exceptionClassFromStderr,
  type FailedRun,
} from "./classifyFailure.ts";
import { extractTraceFramesFromStack } from "./traceFrames.ts";

const failed = (run: Partial<FailedRun>) =>
  classifyCuaFailure({ exitCode: 1, signal: null, timedOut: false, stderr: "", ...run });

// A timeout is judged by the agent's activity alone, both limits inclusive: 4 actions and 60,000
// ms still count as stuck. Otherwise markers come before HTTP evidence, and among markers the
// order of the table decides, not the place in the text. Among technical traces the last one
// counts, so a closing 200 clears the 500 before it. In the final row the spaces fill the whole
// searched tail and push the marker out.
test.each<[string, Partial<FailedRun>]>([
  ["agent_stuck", { timedOut: true, agentActionCount: 4, msSinceLastAgentAction: 60_000, stderr: "focus lost" }],
  ["budget_abort", { timedOut: true, agentActionCount: 3, msSinceLastAgentAction: 0 }],
  ["budget_abort", { timedOut: true, agentActionCount: 9, msSinceLastAgentAction: 60_001 }],
  ["budget_abort", { timedOut: true, agentActionCount: 9 }],
  ["focus_lost", { stderr: "the window lost the focus\nHTTP/1.1 503 Service Unavailable" }],
  ["pms_window_closed", { stderr: "verifier: failed\n[pms-window:closed]" }],
  ["clinic_config_handoff", { stderr: "ok\n \t[agentic] stopped [clinic_config_handoff]" }],
  ["unknown", { stderr: "said [agentic] stopped [clinic_config_handoff]" }],
  ["http_429_rate_limited", { stderr: "HTTP/1.1 503 Service Unavailable\nstatus_code: 429" }],
  ["unknown", { stderr: "HTTP/1.1 500 Internal Server Error\nHTTP/1.1 200 OK" }],
  ["unknown", { stderr: "GET /runs?status=429" }],
  ["http_401_403_auth", { stderr: "Error code: 403 - forbidden" }],
  ["runtime_import_error", { stderr: "ModuleNotFoundError: No module named 'numpy'" }],
  ["spawn_error", { stderr: "Error: spawn python.exe ENOENT" }],
  ["spawn_error", { exitCode: null }],
  ["cua_dead", { exitCode: null, signal: "SIGKILL" }],
  ["unknown", { stderr: `[pms-window:closed]${" ".repeat(64 * 1024)}` }],
])("%s: %j", (code, run) => {
  expect(failed(run).errorCode).toBe(code);
});

// Here evidence in stderr outranks the timeout, and the timeout outranks the signal.
test.each<[string | undefined, Partial<FailedRun>]>([
  ["http_5xx_upstream", { timedOut: true, stderr: "focus lost\nError code: 529" }],
  ["timeout", { timedOut: true, signal: "SIGKILL" }],
  ["killed", { exitCode: null, signal: "SIGKILL" }],
  [undefined, { stderr: "focus lost" }],
])("without the engine's own words, %s: %j", (code, run) => {
  expect(classifyResidualCuaFailure({ exitCode: 1, signal: null, timedOut: false, stderr: "", ...run })).toBe(code);
});

test("a traceback gives its frames and the class it ended with", () => {
  const stderr = [
    "ValueError: first",
    "Traceback (most recent call last):",
    ...Array.from({ length: 25 }, (_, at) => `  File "C:\\cua\\agent.py", line ${at + 1}, in step`),
    "httpx.core.ConnectionError: no route",
    "[focus-gate:no-op]",
  ].join("\n");
  const { errorCode, escalationReason, traceFrames } = failed({ stderr });
  expect({ errorCode, escalationReason }).toEqual({ errorCode: "network", escalationReason: "focus_gate_refusal" });
  // The first 20 of 25 frames stay, so the list begins with the outermost call.
  expect(traceFrames).toHaveLength(20);
  expect(traceFrames[0]).toBe("C:\\cua\\agent.py:1:step");
  expect(exceptionClassFromStderr(stderr)).toBe("httpx.core.ConnectionError");
  // A bare "Error" names no class: the pattern needs at least one character before it.
  expect(exceptionClassFromStderr("Error: plain")).toBeUndefined();
});

test("a stack of the program's own gives its calls, and long paths stop the list", () => {
  const stack =
    "Error: x\n    at readRoster (C:\\app\\main.js:12:5)\n    at C:\\app\\main.js:40:1\n    at async run (a.js:1:1)";
  expect(extractTraceFramesFromStack(stack)).toEqual([
    "C:\\app\\main.js:12:readRoster",
    "C:\\app\\main.js:40:anonymous",
    "a.js:1:async run",
  ]);
  // Each frame takes 904 characters and 3 for quotes and comma: with the brackets two make 1816,
  // while a third would pass 2000.
  expect(extractTraceFramesFromStack(`    at f (${"x".repeat(900)}:1:1)\n`.repeat(3))).toHaveLength(2);
});
