import { BrowserWindow, powerMonitor, type WebContents } from "electron";
import { desktop } from "../platform/desktop.ts";

const RECENT_INPUT_MS = 5000;
/** The agent's own input is noted a moment before or after Windows counts it. */
const AGENT_INPUT_SLACK_MS = 250;

let agentInputAt = Number.NEGATIVE_INFINITY;
let selfRefocusAt = Number.NEGATIVE_INFINITY;

/** The agent has just used the mouse or the keyboard. */
export function noteAgentInput(now = performance.now()): void {
  agentInputAt = now;
}

/** The program has just brought one of its own windows forward, which no person did. */
export function noteSelfRefocus(now = performance.now()): void {
  selfRefocusAt = now;
}

/** Whether a person sits in front of this page: its window has the focus, and the last input was theirs and recent. */
export function humanAtInvoke(page: WebContents): boolean {
  if (!BrowserWindow.fromWebContents(page)?.isFocused()) return false;
  const age = desktop().lastInputAge() ?? { ms: powerMonitor.getSystemIdleTime() * 1000, ours: false };
  const inputAt = performance.now() - age.ms;
  return (
    age.ms < RECENT_INPUT_MS && !age.ours && inputAt > selfRefocusAt && inputAt > agentInputAt + AGENT_INPUT_SLACK_MS
  );
}
