import type { ChildProcess } from "node:child_process";
import { basename } from "node:path";
import type { RunningProcess } from "../../../../src/main/platform/contract.ts";

interface PracticeProcess extends RunningProcess {
  path?: string;
  /** Nothing but its own will ends it. */
  unkillable?: boolean;
  /** Set on one that really runs. */
  child?: ChildProcess;
}

/** The lowest layer of the practice's desktop: what runs. */
export class PracticeProcesses {
  #processes: PracticeProcess[] = [];
  /** Above every real process id, so that nothing here is taken for a real process. */
  #nextPid = 10_000_000;

  // What a test does.

  startProcess({
    parentPid = 4,
    ...process
  }: Omit<PracticeProcess, "pid" | "parentPid"> & { parentPid?: number }): number {
    const pid = this.#nextPid;
    this.#nextPid += 1;
    this.#processes.push({ pid, parentPid, ...process });
    return pid;
  }

  /** Lists one of the program's real children among the others, for as long as it runs. */
  adoptChild(child: ChildProcess): void {
    const { pid, spawnfile: path } = child;
    if (pid === undefined) return;
    this.#processes.push({ pid, parentPid: process.pid, exe: basename(path), path, child });
    child.once("exit", () => this.endProcess(pid));
  }

  endProcess(pid: number): void {
    this.#processes = this.#processes.filter((running) => running.pid !== pid);
  }

  // What the program asks.

  processes(): RunningProcess[] {
    return this.#processes.map(({ pid, parentPid, exe }) => ({ pid, parentPid, exe }));
  }

  processExeName(pid: number): string | null {
    return this.#processes.find((running) => running.pid === pid)?.exe ?? null;
  }

  processPath(pid: number): string | null {
    return this.#processes.find((running) => running.pid === pid)?.path ?? null;
  }

  killTree(pid: number): boolean {
    const found = this.#processes.find((running) => running.pid === pid);
    if (!found) return false;
    const children = this.#processes.filter((running) => running.parentPid === pid);
    found.child?.kill("SIGKILL");
    if (!found.unkillable) this.endProcess(pid);
    for (const child of children) this.killTree(child.pid);
    return true;
  }

  endWithProgram(): boolean {
    return true;
  }

  protected listThisProgram(): void {
    if (!this.#processes.some(({ pid }) => pid === process.pid))
      this.#processes.push({ pid: process.pid, parentPid: 4, exe: basename(process.execPath) });
  }
}
