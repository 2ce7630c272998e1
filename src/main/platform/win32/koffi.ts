import { createRequire } from "node:module";
import type { WindowHandle } from "../contract.ts";

export type Koffi = typeof import("koffi");

/** Only asked for on Windows, and once: it keeps the names that it is taught. */
export function loadKoffi(): Koffi {
  const koffi: Koffi = createRequire(import.meta.url)("koffi");
  // Any number but 0 says yes, also one whose first byte is 0.
  koffi.alias("BOOL", "int32");
  return koffi;
}

/** A handle as Win32 calls take it; what isn't one becomes "no window". */
export function toHandle(hwnd: WindowHandle): bigint {
  return /^-?\d{1,19}$/.test(hwnd) ? BigInt.asIntN(64, BigInt(hwnd)) : 0n;
}

/** Text that a call wrote into a buffer of UTF-16 units. */
export function textOf(buffer: Buffer, units: number): string {
  return buffer.toString("utf16le", 0, units * 2);
}
