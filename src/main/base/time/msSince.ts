/**
 * How long ago that was, for a time that is stored, shown or compared with the wall clock. Where the clock has been set
 * back since, the answer is wrong, but nothing waits for the lost time. All else is measured by `performance.now()`.
 */
export function msSince(atMs: number, now = Date.now()): number {
  return Math.abs(now - atMs);
}
