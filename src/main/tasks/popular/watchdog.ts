// An engine whose window was closed would flail until its time limit. The watchdog ends it long before.
import type { ChildProcess } from "node:child_process";
import { probeNativeWindowPresentStrict } from "../../engine/handOff/presence.ts";
import { hasEnded, killProcessTree } from "../../platform/processes.ts";

const WATCHDOG_INTERVAL_MS = 6000;
const WATCHDOG_REQUIRED_ABSENT_READS = 3;

export interface WindowWatchdogSpec {
  kind: "native";
  exeNamesWithoutExt: string[];
  titlePattern: string;
}

/** Remote commands know this sentence by "was closed". */
export function windowClosedDetail(displayName: string): string {
  return `${displayName} was closed during the sync — reopen it and try again.`;
}

interface WatchedRun {
  /** While a person holds the run, they may do with the window what they like. */
  paused(): boolean;
  onAbsentRead(): void;
  /** Told just before the engine is ended. */
  onVanished(): void;
}

/** Watches for as long as this engine lives: one that has finished its work is never taken for cut short. */
export function runWindowWatchdog(spec: WindowWatchdogSpec, engine: ChildProcess, run: WatchedRun): void {
  const isAlive = () => engine.pid !== undefined && !hasEnded(engine);
  let absentReads = 0;
  let timer = setTimeout(read, WATCHDOG_INTERVAL_MS);
  engine.once("close", () => clearTimeout(timer));

  async function read(): Promise<void> {
    // A read that fails has seen nothing, and ends no run.
    const isThere =
      run.paused() ||
      (await probeNativeWindowPresentStrict(spec.exeNamesWithoutExt, spec.titlePattern).catch(() => true));
    if (!isAlive()) return;
    absentReads = isThere ? 0 : absentReads + 1;
    if (!isThere) run.onAbsentRead();
    if (absentReads < WATCHDOG_REQUIRED_ABSENT_READS) {
      timer = setTimeout(read, WATCHDOG_INTERVAL_MS);
      return;
    }
    run.onVanished();
    killProcessTree(engine);
  }
}
