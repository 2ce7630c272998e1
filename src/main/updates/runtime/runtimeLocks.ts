// Whatever runs from the engine's runtime keeps its files open, and an installer would then leave half of it behind.
import { join, sep } from "node:path";
import { log } from "../../base/log.ts";
import { blockFor, pause } from "../../base/time/timing.ts";
import type { RunningProcess } from "../../platform/contract.ts";
import { desktop, nativeWindowAvailable } from "../../platform/desktop.ts";

const VERIFY_TIMEOUT_MS = 3000;
const VERIFY_POLL_MS = 100;
const ASYNC_VERIFY_TIMEOUT_MS = 10_000;
const ASYNC_VERIFY_POLL_MS = 500;

/** With its last separator, so that a folder beside it whose name begins alike doesn't match. */
export function runtimeDirPrefix(resources: string): string {
  return join(resources, "cua-runtime") + sep;
}

/** Null when the list can't be had. */
export function runtimePids(prefix: string): number[] | null {
  return processesUnder(prefix)?.map(({ pid }) => pid) ?? null;
}

export function countRuntimeProcesses(resources: string): number | null {
  return runtimePids(runtimeDirPrefix(resources))?.length ?? null;
}

export function countRuntimeInterpreters(resources: string): number | null {
  return processesUnder(runtimeDirPrefix(resources))?.filter(({ exe }) => /^pythonw?\.exe$/i.test(exe)).length ?? null;
}

/** For the quit, which waits for nothing that is asynchronous. Whether none is left. */
export function releaseCuaRuntimeLocksSync(resources: string | undefined, packaged: boolean): boolean {
  if (!packaged || !resources || !nativeWindowAvailable()) return true;
  const pids = runtimePids(runtimeDirPrefix(resources));
  if (!pids?.length) return true;
  killAll(pids, " before quit");
  for (let waitedMs = 0; countRuntimeProcesses(resources); waitedMs += VERIFY_POLL_MS) {
    if (waitedMs >= VERIFY_TIMEOUT_MS) {
      say("processes under cua-runtime survived the kill — an install on this quit could corrupt the runtime");
      return false;
    }
    blockFor(VERIFY_POLL_MS);
  }
  return true;
}

/** Whether it is known that none is left. */
export async function releaseCuaRuntimeLocks(resources: string): Promise<boolean> {
  const pids = runtimePids(runtimeDirPrefix(resources));
  if (!pids?.length) return pids !== null;
  killAll(pids);
  for (let waitedMs = 0; countRuntimeProcesses(resources) !== 0; waitedMs += ASYNC_VERIFY_POLL_MS) {
    if (waitedMs >= ASYNC_VERIFY_TIMEOUT_MS) return false;
    await pause(ASYNC_VERIFY_POLL_MS);
  }
  return true;
}

function processesUnder(prefix: string): RunningProcess[] | undefined {
  const isUnder = (pid: number) => desktop().processPath(pid)?.toLowerCase().startsWith(prefix.toLowerCase());
  return desktop()
    .processes()
    ?.filter(({ pid }) => pid > 0 && pid !== process.pid && isUnder(pid));
}

function killAll(pids: number[], when = ""): void {
  say(`killing ${pids.length} process(es) under cua-runtime${when}`);
  for (const pid of pids) desktop().killTree(pid);
}

function say(line: string): void {
  log("runtime-locks", line);
}
