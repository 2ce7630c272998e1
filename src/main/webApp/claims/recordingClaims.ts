/** A claim that its page has not renewed for this long no longer holds. */
export const STALE_MS = 120_000;

/** When each page last said that it records. */
const claims = new Map<number, number>();
let micLastHeldMs: number | null = null;

/** A page says that it records a visit, or no longer does. It repeats a yes at least every two minutes. */
export function setRendererRecording(active: boolean, page: number, now = Date.now()): void {
  const renewedAt = claims.get(page);
  if (active) claims.set(page, now);
  else if (renewedAt !== undefined) drop(page, isFresh(renewedAt, now) ? now : renewedAt);
}

export function isRendererRecording(now = Date.now()): boolean {
  return [...claims.keys()].some((page) => isSenderRecording(page, now));
}

export function isSenderRecording(page: number, now = Date.now()): boolean {
  const renewedAt = claims.get(page);
  if (renewedAt === undefined) return false;
  if (isFresh(renewedAt, now)) return true;
  drop(page, renewedAt);
  return false;
}

/** When a page last held the microphone; null when none has since the program started. */
export function micClaimLastHeldAt(now = Date.now()): number | null {
  return isRendererRecording(now) ? now : micLastHeldMs;
}

/** The room listener has handed a visit's start to the page, which is about to record. */
export function noteRoomStartHandedOff(now = Date.now()): void {
  noteMicHeld(now);
}

/** The page is gone. When it held the microphone last is not known, so that time stays as it was. */
export function dropRecordingClaim(page: number): void {
  claims.delete(page);
}

function drop(page: number, heldUntil: number): void {
  claims.delete(page);
  noteMicHeld(heldUntil);
}

function noteMicHeld(at: number): void {
  micLastHeldMs = Math.max(micLastHeldMs ?? at, at);
}

function isFresh(renewedAt: number, now: number): boolean {
  return now - renewedAt < STALE_MS;
}
