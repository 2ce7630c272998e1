/**
 * How long ago that was by the workstation's clock. Where that has been set back since, the answer is wrong, but nothing
 * waits for the lost time. What stays in one process, and is never shown, is better measured by `performance.now()`.
 */
export function msSince(atMs: number, now = Date.now()): number {
  return Math.abs(now - atMs);
}
