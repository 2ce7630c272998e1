import type { Desktop } from "./contract.ts";
import { emptyDesktop } from "./emptyDesktop.ts";

let current: Desktop | null = null;

/** The desktop that this program runs on. */
export function desktop(): Desktop {
  current ??= openDesktop();
  return current;
}

/** Whether there is a native window layer. What works only on Windows asks this. */
export function nativeWindowAvailable(): boolean {
  return desktop().available;
}

/** Lets a test, or the practice, answer in place of Windows; null goes back to what is really there. */
export function useDesktop(next: Desktop | null): void {
  current = next;
}

function openDesktop(): Desktop {
  return emptyDesktop;
}
