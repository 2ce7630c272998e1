import { powerMonitor } from "electron";
import { desktop } from "./desktop.ts";

/** For how long nobody has used this workstation; null when that can't be read. */
export function idleSecondsNow(): number | null {
  try {
    const age = desktop().lastInputAge();
    // The system counts whole seconds only; the last one may be almost over.
    return age && age.ms >= 0 ? age.ms / 1000 : powerMonitor.getSystemIdleTime() + 0.999;
  } catch {
    return null;
  }
}
