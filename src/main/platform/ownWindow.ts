import type { BrowserWindow } from "electron";
import type { WindowHandle } from "./contract.ts";

/** The handle by which Windows knows one of the program's own windows. */
export function nativeHandleString(window: Pick<BrowserWindow, "getNativeWindowHandle">): WindowHandle {
  const buffer = window.getNativeWindowHandle();
  return String(buffer.length >= 8 ? buffer.readBigInt64LE() : buffer.readInt32LE());
}
