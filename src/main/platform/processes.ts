import type { ChildProcess } from "node:child_process";
import { desktop } from "./desktop.ts";

/** Whether a program of this name, without ".exe", runs; one of a name that no program could have doesn't. */
export function isProcessRunning(exeNameWithoutExt: string): boolean {
  if (!/^[\w.-]+$/.test(exeNameWithoutExt)) return false;
  const exe = `${exeNameWithoutExt}.exe`.toLowerCase();
  return (
    desktop()
      .processes()
      ?.some((running) => running.exe.toLowerCase() === exe) ?? false
  );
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

export function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}
