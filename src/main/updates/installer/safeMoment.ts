// When the program may go away by itself: at night, from a desk that nobody sits at.
import { isWorkstationIdle } from "../../platform/idleness/idle.ts";

const NIGHT_START_HOUR = 1;
const NIGHT_END_HOUR = 5;
const GRACEFUL_IDLE_SECONDS = 120;

export function inNightInstallWindow(ms: number): boolean {
  const hour = new Date(ms).getHours();
  return hour >= NIGHT_START_HOUR && hour < NIGHT_END_HOUR;
}

export function deskIsIdle(): boolean {
  return isWorkstationIdle({ idleThresholdSeconds: GRACEFUL_IDLE_SECONDS, treatLockedAsIdle: true });
}
