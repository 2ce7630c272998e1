// Imported before the program: at a signal it says what the program still holds once the garbage is collected.
import { queryObjects } from "node:v8";
import { BrowserWindow } from "electron";

export interface Census {
  heldBytes: number;
  /** Also those that keep no process alive, and ended ones that somebody still holds. */
  timers: number;
  /** Closed ones too. */
  windows: number;
}

const Timeout = setTimeout(() => {}).constructor;

process.on("SIGUSR2", () => {
  // It collects the garbage before it counts.
  const timers = queryObjects(Timeout, { format: "count" });
  const windows = queryObjects(BrowserWindow, { format: "count" });
  const { heapUsed, external } = process.memoryUsage();
  console.log(`[census] ${JSON.stringify({ heldBytes: heapUsed + external, timers, windows } satisfies Census)}`);
});
