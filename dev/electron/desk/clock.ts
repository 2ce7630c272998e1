// The workstation's clock. What is done to it stands in the environment, so a program that an installer starts keeps it.

const trueNow = Date.now;
let aheadMs = 0;

if (process.env.STAND_IN_CLOCK_AHEAD_MS) putClockAhead(Number(process.env.STAND_IN_CLOCK_AHEAD_MS));

/** The time zone in which it is this hour now. */
export function zoneAtHour(hour: number): string {
  const west = ((new Date(Date.now()).getUTCHours() - hour + 36) % 24) - 12;
  return `Etc/GMT${west < 0 ? "" : "+"}${west}`;
}

/** Only `Date.now` follows. */
export function putClockAhead(ms: number): void {
  aheadMs += ms;
  process.env.STAND_IN_CLOCK_AHEAD_MS = String(aheadMs);
  Date.now = () => trueNow() + aheadMs;
}

/** `Date.now` stands still, or goes on from where it stood. */
export function stopClock(stands: boolean): void {
  const now = Date.now();
  if (stands) Date.now = () => now;
  else putClockAhead(now - trueNow() - aheadMs);
}
