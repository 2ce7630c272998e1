import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";

/** The command lines of the running processes whose environment holds that mark. */
export function commandsOf(mark: string): string[] {
  const commands = pidsOf(mark).map((pid) => (isKilled(pid) ? "" : read(pid, "cmdline")));
  return commands.filter(Boolean).map((command) => command.replaceAll("\0", " ").trim());
}

/** Ends them all, and those that they start meanwhile. */
export async function endAll(mark: string): Promise<void> {
  for (let pids = pidsOf(mark); pids.length > 0; pids = pidsOf(mark)) {
    for (const pid of pids) {
      try {
        process.kill(pid, "SIGKILL");
      } catch {
        // It has ended meanwhile.
      }
    }
    await pause(10);
  }
}

function pidsOf(mark: string): number[] {
  const all = readdirSync("/proc").map(Number).filter(Boolean);
  const marked = new Set(all.filter((pid) => read(pid, "environ").split("\0").includes(mark)));
  // Chromium's helpers write their names over their environment.
  for (const pid of all) if (marked.has(parentOf(pid))) marked.add(pid);
  return [...marked];
}

/** It does nothing more, but needs a turn at the processor to go. The ninth bit is SIGKILL's. */
function isKilled(pid: number): boolean {
  const pending = /^ShdPnd:\s*\w*(\w{3})$/m.exec(read(pid, "status"))?.[1] ?? "0";
  return (Number.parseInt(pending, 16) & 0x100) !== 0;
}

function parentOf(pid: number): number {
  return Number(/^PPid:\s*(\d+)/m.exec(read(pid, "status"))?.[1]);
}

/** Empty for a process that has just ended, or is somebody else's. */
function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, "utf8");
  } catch {
    return "";
  }
}
