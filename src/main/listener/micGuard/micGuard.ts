// Other programs turn the microphone down without a word, and dictation then hears nobody. A watcher turns it up again.
import type { ChildProcess } from "node:child_process";
import { z } from "zod";
import type { MicGuardStatus } from "../../../shared/channels/clinic/roomListener.ts";
import { userDataPath } from "../../base/files/folders.ts";
import { writeWhole } from "../../base/files/wholeFile.ts";
import { log, messageOf } from "../../base/log.ts";
import { getSettings } from "../../base/settings.ts";
import { LineReader } from "../../engine/output/LineReader.ts";
import { desktop, nativeWindowAvailable } from "../../platform/desktop.ts";
import { killProcessTree } from "../../platform/processes.ts";
import { TARGET_PERCENT, WATCHER_SCRIPT } from "./watcherScript.ts";

const RESTART_DELAY_MS = 15_000;
const MAX_RESTARTS_PER_HOUR = 10;
const HOUR_MS = 3_600_000;

const WatcherLine = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("error"), message: z.string().catch("") }),
  z.object({
    kind: z.literal("status"),
    device: z.string().nullable().catch(null),
    volumePercent: z.number().nullable().catch(null),
    muted: z.boolean().nullable().catch(null),
    corrected: z.boolean().catch(false),
  }),
]);

const status: Omit<MicGuardStatus, "enabled" | "running"> = {
  device: null,
  volumePercent: null,
  muted: null,
  corrections: 0,
  lastCorrectionAt: null,
  lastCheckAt: null,
  lastError: null,
  downReason: "stopped",
};
/** From start-up to the quit. */
let onDuty = false;
let watcher: ChildProcess | null = null;
let restartTimer: NodeJS.Timeout | undefined;
let restartedAt: number[] = [];

export function initMicGuard(): void {
  onDuty = nativeWindowAvailable();
  syncMicGuardWithSettings();
}

/** Any save gives a guard that has given up a fresh start. */
export function syncMicGuardWithSettings(): void {
  if (!onDuty) return;
  if (!isEnabled()) stopWatcher("disabled");
  else if (!watcher && status.downReason !== "restarting") {
    restartedAt = [];
    startWatcher();
  }
}

export function shutdownMicGuard(): void {
  onDuty = false;
  stopWatcher("stopped");
}

export function getMicGuardStatus(): MicGuardStatus {
  return { enabled: isEnabled(), running: watcher !== null, ...status };
}

function isEnabled(): boolean {
  return getSettings().micGuard?.enabled !== false;
}

function startWatcher(): void {
  const scriptFile = userDataPath("mic-guard.ps1");
  try {
    writeWhole(scriptFile, WATCHER_SCRIPT);
  } catch (error) {
    status.lastError = `failed to write watcher script: ${messageOf(error)}`;
    status.downReason = "script_write_failed";
    log("micGuard", `cannot write watcher script: ${messageOf(error)}`);
    return;
  }
  try {
    follow(desktop().startPowerShell(scriptFile));
  } catch (error) {
    watcherFailed(error);
  }
}

/** What a watcher says after it was let go counts for nothing. */
function follow(child: ChildProcess): void {
  watcher = child;
  status.downReason = null;
  const lines = new LineReader((line) => child === watcher && takeLine(line));
  child.stdout?.setEncoding("utf8").on("data", (text: string) => lines.push(text));
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    if (child === watcher && text.trim()) status.lastError = text.trim().slice(0, 500);
  });
  child.on("error", (error) => child === watcher && watcherFailed(error));
  child.on("close", (code) => child === watcher && watcherExited(code));
}

function stopWatcher(reason: "stopped" | "disabled"): void {
  clearTimeout(restartTimer);
  const child = watcher;
  watcher = null;
  status.downReason = reason;
  if (child) killProcessTree(child);
}

function watcherFailed(error: unknown): void {
  status.lastError = messageOf(error);
  watcherExited(null);
}

function watcherExited(code: number | null): void {
  const now = performance.now();
  watcher = null;
  restartedAt = restartedAt.filter((at) => now - at <= HOUR_MS);
  if (restartedAt.length >= MAX_RESTARTS_PER_HOUR) {
    status.downReason = "too_many_restarts";
    log("micGuard", `watcher exited (code ${code}); restart budget exhausted — giving up for this session`);
    return;
  }
  restartedAt.push(now);
  status.downReason = "restarting";
  log("micGuard", `watcher exited (code ${code}); restarting in ${RESTART_DELAY_MS / 1000}s`);
  restartTimer = setTimeout(() => (isEnabled() ? startWatcher() : stopWatcher("disabled")), RESTART_DELAY_MS).unref();
}

function takeLine(text: string): void {
  const line = readLine(text);
  if (!line) return;
  status.lastCheckAt = new Date().toISOString();
  if (line.kind === "error") {
    status.lastError = line.message || "unknown watcher error";
    return;
  }
  const { device, volumePercent, muted, corrected } = line;
  Object.assign(status, { device, volumePercent, muted, lastError: null });
  if (!corrected) return;
  status.corrections += 1;
  status.lastCorrectionAt = status.lastCheckAt;
  log("micGuard", `restored "${device}" to ${TARGET_PERCENT}% (was ${volumePercent}%${muted ? ", muted" : ""})`);
}

function readLine(text: string): z.infer<typeof WatcherLine> | null {
  try {
    return WatcherLine.parse(JSON.parse(text.trim()));
  } catch {
    return null;
  }
}
