import type { Desktop } from "./contract.ts";
import { emptyDesktop } from "./emptyDesktop.ts";
import { windowsDesktop } from "./win32/windowsDesktop.ts";

let real: Desktop | undefined;
let standIn: Desktop | null = null;

/** The desktop that this program runs on. */
export function desktop(): Desktop {
  if (standIn) return standIn;
  real ??= openDesktop();
  return real;
}

/** Whether there is a native window layer. What works only on Windows asks this. */
export function nativeWindowAvailable(): boolean {
  return desktop().available;
}

/** Lets a test answer in place of what is really there; null ends that. */
export function useDesktop(next: Desktop | null): void {
  standIn = next;
}

/** Where the practice leaves its desktop before the program starts. Nothing of the real one is touched then. */
export const practiceDesktopKey = Symbol.for("corvane.practiceDesktop");

function openDesktop(): Desktop {
  const practice = (globalThis as { [practiceDesktopKey]?: Desktop })[practiceDesktopKey];
  return practice ?? (process.platform === "win32" ? windowsDesktop() : emptyDesktop);
}
