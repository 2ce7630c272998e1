import { STALE_MS } from "./recordingClaims.ts";

const MINUTE = 60_000;
/** The longest that one reason counts, from when it began. */
const PAGE_BUSY_CAP_MS = 12 * MINUTE;
const PAGE_BUSY_LONG_REASONS = new Set(["ending", "pushing"]);
const PAGE_BUSY_LONG_CAP_MS = 120 * MINUTE;
/** A spell older than this holds only while a long reason still counts. */
const PAGE_BUSY_SPELL_CAP_MS = 60 * MINUTE;
const PAGE_BUSY_SPELL_GAP_MS = 90_000;
const BUSY_REASONS_MAX = 16;

interface BusyClaim {
  /** The last renewal. */
  at: number;
  /** When each reason began. */
  episodes: Map<string, number>;
  clearedAt: number | null;
  /** Busy without a real pause: since when, and until when it counts. */
  spell: { start: number; countedUntil: number } | null;
}

const claims = new Map<number, BusyClaim>();

/**
 * A page says that it does work which must not be cut short, or that it is done. True when the claim newly holds: a
 * page that stays busy says so at least every two minutes.
 */
export function setPageBusy(busy: boolean, page: number, now = Date.now(), reasons: unknown = []): boolean {
  const claim = claims.get(page);
  const heldBefore = claim !== undefined && holds(claim, now);
  if (!busy) {
    if (claim) clear(claim, now);
    return false;
  }
  const renewed = claim ?? { at: now, episodes: new Map(), clearedAt: null, spell: null };
  claims.set(page, renewed);
  renew(renewed, reasonSlugs(reasons), now);
  return !heldBefore && holds(renewed, now);
}

export function isPageBusy(now = Date.now()): boolean {
  for (const [page, claim] of claims) {
    if (!isFresh(claim, now) && spellIsOver(claim, now)) claims.delete(page);
    else if (holds(claim, now)) return true;
  }
  return false;
}

export function dropBusyClaim(page: number): void {
  claims.delete(page);
}

/** The form in which a page says why it is busy. */
export function isReasonSlug(reason: unknown): reason is string {
  return typeof reason === "string" && /^[A-Za-z0-9][A-Za-z0-9_.:-]{0,39}$/.test(reason);
}

function clear(claim: BusyClaim, now: number): void {
  if (claim.clearedAt !== null) return;
  claim.clearedAt = Math.min(now, claim.at + STALE_MS);
  claim.episodes.clear();
  if (claim.spell) claim.spell.countedUntil = Math.min(claim.spell.countedUntil, claim.clearedAt);
}

function renew(claim: BusyClaim, reasons: Set<string>, now: number): void {
  if (!isFresh(claim, now)) claim.episodes.clear();
  for (const reason of claim.episodes.keys()) if (!reasons.has(reason)) claim.episodes.delete(reason);
  for (const reason of reasons) if (!claim.episodes.has(reason)) claim.episodes.set(reason, now);
  claim.at = now;
  claim.clearedAt = null;

  const until = countsUntil(claim, now);
  if (until === null) return;
  const countedUntil = Math.min(now + STALE_MS, until);
  if (!claim.spell || spellIsOver(claim, now)) claim.spell = { start: now, countedUntil };
  else claim.spell.countedUntil = countedUntil;
}

function holds(claim: BusyClaim, now: number): boolean {
  if (!isFresh(claim, now) || countsUntil(claim, now) === null || !claim.spell) return false;
  const age = now - claim.spell.start;
  return age < PAGE_BUSY_SPELL_CAP_MS || (age < PAGE_BUSY_LONG_CAP_MS && countsUntil(claim, now, true) !== null);
}

function isFresh(claim: BusyClaim, now: number): boolean {
  return claim.clearedAt === null && now - claim.at < STALE_MS;
}

function spellIsOver({ spell }: BusyClaim, now: number): boolean {
  return !spell || now - spell.countedUntil >= PAGE_BUSY_SPELL_GAP_MS;
}

/** The latest time up to which one of the reasons counts; null when none does any more. */
function countsUntil(claim: BusyClaim, now: number, longOnly = false): number | null {
  const ends = [...claim.episodes]
    .filter(([reason]) => !longOnly || PAGE_BUSY_LONG_REASONS.has(reason))
    .map(([reason, start]) => start + (PAGE_BUSY_LONG_REASONS.has(reason) ? PAGE_BUSY_LONG_CAP_MS : PAGE_BUSY_CAP_MS))
    .filter((end) => end > now);
  return ends.length > 0 ? Math.max(...ends) : null;
}

function reasonSlugs(reasons: unknown): Set<string> {
  const given = Array.isArray(reasons) ? reasons.slice(0, BUSY_REASONS_MAX) : [];
  return new Set(given.length > 0 ? given.map((reason) => (isReasonSlug(reason) ? reason : "other")) : ["other"]);
}
