import { createRequire } from "node:module";
import { type MessagePort, Worker } from "node:worker_threads";
import type { WindowHandle } from "../contract.ts";

export type Koffi = typeof import("koffi");

/** Only asked for on Windows, and once: it keeps the names that it is taught. */
export function loadKoffi(): Koffi {
  const koffi: Koffi = createRequire(import.meta.url)("koffi");
  // Any number but 0 says yes, also one whose first byte is 0.
  koffi.alias("BOOL", "int32");
  return koffi;
}

/**
 * Starts a thread that never keeps the program alive. It gets `work` as text, so that it needs no file beside the
 * bundle: `work` may use only its parameters.
 */
export function startKoffiThread(work: (koffi: Koffi, mainThread: MessagePort) => void): Worker {
  const koffi = JSON.stringify(createRequire(import.meta.url).resolve("koffi"));
  const script = `(${work})(require(${koffi}), require("node:worker_threads").parentPort)`;
  const thread = new Worker(script, { eval: true, execArgv: [] });
  // Whoever waits for its answer hears of the error.
  thread.on("error", () => {}).unref();
  return thread;
}

/** A handle as Win32 calls take it; what isn't one becomes "no window". */
export function toHandle(hwnd: WindowHandle): bigint {
  return /^-?\d{1,19}$/.test(hwnd) ? BigInt.asIntN(64, BigInt(hwnd)) : 0n;
}

/** Text that a call wrote into a buffer of UTF-16 units. */
export function textOf(buffer: Buffer, units: number): string {
  return buffer.toString("utf16le", 0, units * 2);
}
