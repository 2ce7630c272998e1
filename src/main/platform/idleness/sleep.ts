// Windows counts the time asleep as idle time, though whoever woke the computer stands right in front of it.
import { powerMonitor } from "electron";

let watching = false;
let asleep = false;
let resumedAtMs = Number.NEGATIVE_INFINITY;

export function watchSystemSleep(): void {
  if (watching) return;
  watching = true;
  try {
    powerMonitor.on("suspend", () => {
      asleep = true;
    });
    powerMonitor.on("resume", noteResume);
  } catch {
    // The program then knows nothing of sleep.
  }
}

/** How long ago the computer last woke; Infinity when it hasn't slept. */
export function msSinceResume(): number {
  // Whoever asks is awake, also when the word of it got lost.
  if (asleep) noteResume();
  return performance.now() - resumedAtMs;
}

function noteResume(): void {
  asleep = false;
  resumedAtMs = performance.now();
}
