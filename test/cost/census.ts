// Imported before the program: at a signal it says what the program still holds once the garbage is collected.
import { queryObjects } from "node:v8";
import { BrowserWindow } from "electron";
import koffi from "koffi";

export interface Census {
  /** In bytes. What lies outside the heap and is no buffer shows in `resident` alone. */
  memory: { heap: number; buffers: number; resident: number };
  /** Also ended ones that somebody still holds, and the time limits of recent requests: it wavers by two or three. */
  timers: number;
  /** Closed ones too. */
  windows: number;
}

const Timeout = setTimeout(() => {}).constructor;
/** Freed memory stays resident until the allocator is told: the figure would be that of the busiest moment so far. */
const giveBackFreedMemory = koffi.load("libc.so.6").func("int malloc_trim(size_t keep)");

process.on("SIGUSR2", () => {
  // It collects the garbage before it counts.
  const windows = queryObjects(BrowserWindow, { format: "count" });
  // What the collected objects held outside the heap is freed a moment later.
  setTimeout(count, 1000, windows);
});

function count(windows: number): void {
  const timers = queryObjects(Timeout, { format: "count" });
  giveBackFreedMemory(0);
  const { heapUsed: heap, external: buffers, rss: resident } = process.memoryUsage();
  console.log(`[census] ${JSON.stringify({ memory: { heap, buffers, resident }, timers, windows } satisfies Census)}`);
}
