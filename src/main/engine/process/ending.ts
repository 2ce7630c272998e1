import type { ChildProcess } from "node:child_process";
import { log, messageOf } from "../../base/log.ts";
import { within } from "../../base/time/timing.ts";
import { killProcessTree } from "../../platform/processes.ts";
import { registerRuntimeChild } from "./children.ts";

/** How an engine child ended. */
export interface RunEnd {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
  timedOut: boolean;
  /** Why the child never started. */
  spawnError?: string;
}

/** A child that can't be killed is left to the counts after this long. */
const LONGEST_DYING_MS = 5000;
/** What the engine has started may hold its output open after the engine itself is gone. */
const LONGEST_LAST_WORDS_MS = 2000;

/** Starts a child and waits for its end, or brings it about when the time limit passes. Never rejects. */
export async function untilEnd(start: () => ChildProcess, timeoutMs: number): Promise<RunEnd> {
  let child: ChildProcess;
  try {
    child = start();
  } catch (error) {
    return { ...NO_EXIT, timedOut: false, spawnError: `failed to spawn python: ${messageOf(error)}` };
  }
  const ended = endOf(child);
  const end = await within(ended, timeoutMs, null);
  if (end) return { ...end, timedOut: false };
  killProcessTree(child);
  const killed = await within(ended, LONGEST_DYING_MS, null);
  if (!killed) registerRuntimeChild(child);
  return { ...NO_EXIT, ...killed, timedOut: true };
}

const NO_EXIT = { exitCode: null, signal: null };

/** The end of a child that has no time limit. Never rejects. */
export function endOf(child: ChildProcess): Promise<Omit<RunEnd, "timedOut">> {
  return new Promise((resolve) => {
    child.on("error", (error) => {
      const spawnError = `child error: ${messageOf(error)}`;
      if (child.pid === undefined) resolve({ ...NO_EXIT, spawnError });
      else log("CUABackedAdapter", spawnError);
    });
    child.once("exit", () => {
      const stopListening = setTimeout(() => {
        child.stdout?.destroy();
        child.stderr?.destroy();
      }, LONGEST_LAST_WORDS_MS);
      child.once("close", () => clearTimeout(stopListening));
    });
    child.once("close", (exitCode, signal) => resolve({ exitCode, signal }));
  });
}
