import type { ChildProcess } from "node:child_process";
import { desktop } from "./desktop.ts";

/** Whether a program of this name, without ".exe", runs. Starts no process itself. */
export function isProcessRunning(exeNameWithoutExt: string): boolean {
  return runningAmong([exeNameWithoutExt]).length > 0;
}

/** Those of the names, without ".exe", of which a program runs. Names that no program could have count as not running. */
export function runningAmong(exeNamesWithoutExt: readonly string[]): string[] {
  const running = new Set(
    desktop()
      .processes()
      ?.map(({ exe }) => exe.toLowerCase()),
  );
  return exeNamesWithoutExt.filter((name) => /^[\w.-]+$/.test(name) && running.has(`${name.toLowerCase()}.exe`));
}

/** The processes whose executable lies in a folder, this program left out; null when the list can't be had. */
export function processesUnder(folder: string): number[] | null {
  const inside = `${folder.replace(/[\\/]+$/, "")}\\`.toLowerCase();
  const running = desktop().processes();
  if (!running) return null;
  return running
    .map(({ pid }) => pid)
    .filter((pid) => pid !== process.pid && desktop().processPath(pid)?.toLowerCase().startsWith(inside));
}

/** Ends a child and all it started. One that is still there after 2 s is ended by force. */
export function killProcessTree(child: ChildProcess): void {
  if (child.pid === undefined || hasEnded(child)) return;
  if (!desktop().killTree(child.pid)) {
    child.kill("SIGKILL");
    return;
  }
  const backstop = setTimeout(() => hasEnded(child) || child.kill("SIGKILL"), 2000).unref();
  child.once("exit", () => clearTimeout(backstop));
}

function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}
