import type { WindowHandle } from "../contract.ts";

export type Koffi = typeof import("koffi");

/** A handle as Win32 calls take it; what isn't one becomes "no window". */
export function toHandle(hwnd: WindowHandle): bigint {
  return /^-?\d{1,19}$/.test(hwnd) ? BigInt.asIntN(64, BigInt(hwnd)) : 0n;
}

/** Text that a call wrote into a buffer of UTF-16 units. */
export function textOf(buffer: Buffer, units: number): string {
  return buffer.toString("utf16le", 0, units * 2);
}
