// Today's count of what the install lanes did and what people chose on the card, for the maker's ping.
import { isJsonObject } from "../../../shared/json.ts";
import { jsonFile } from "../../base/files/jsonFile.ts";
import { localDay } from "../../base/time/localDay.ts";
import { appUpdatePath } from "../installer/folder.ts";

/**
 * A reason outside these lists is counted under "other", so no unforeseen text becomes a key.
 */
const NIGHT_SKIP_REASONS = ["transcribing", "busy", "not_idle", "runtime_locked", "probe_error", "install_failed"];
const UPDATE_NOW_SOURCES = ["card", "human"];

type Counts = Record<string, number>;
type UpdateDay = ReturnType<typeof parseUpdateDay>;
export type UpdateEvent = Exclude<keyof UpdateDay, "day">;

export interface UpdateDiagnostics {
  staged: string | null;
  today: UpdateDay;
}

/**
 * The schema lets any JSON through, because `parseUpdateDay` mends it field by field: one bad
 * count doesn't cost the others.
 */
const file = jsonFile<unknown>(() => appUpdatePath("update-day.json"), {
  schema: { parse: (stored) => stored },
  fallback: () => null,
  compact: true,
  lastLineFeed: false,
});

/**
 * Counting goes on in this object even when the file can't be written.
 */
let cached: UpdateDay | null = null;
let stagedVersion = (): string | undefined => undefined;

/**
 * Dropping the cache makes the next use read the file again. `staged` is called anew for each
 * diagnostics request, so its answer may change over time.
 */
export function initUpdateTelemetry(staged: () => string | undefined): void {
  cached = null;
  stagedVersion = staged;
}

/**
 * `reason` matters only for the two events that are counted by reason; without one they count
 * under "other".
 */
export function noteUpdateEventNow(event: UpdateEvent, reason = ""): void {
  const record = today();
  if (event === "night_skipped") add(record[event], NIGHT_SKIP_REASONS, reason, 1);
  else if (event === "update_now") add(record[event], UPDATE_NOW_SOURCES, reason, 1);
  else record[event] += 1;
  try {
    file.update(() => record);
  } catch {
    // The next event saves this one too.
  }
}

export function getUpdateDiagnosticsNow(): UpdateDiagnostics {
  const staged = stagedVersion() ?? "";
  // A version has a digit first and at most 41 characters. The counts go out as a copy, so a
  // caller can't alter the cached ones.
  return { staged: /^\d[0-9A-Za-z.+-]{0,40}$/.test(staged) ? staged : null, today: structuredClone(today()) };
}

function today(): UpdateDay {
  const day = localDay();
  // The first use after midnight reads the file again, finds yesterday's date in it and so starts
  // from zero.
  if (cached?.day !== day) cached = parseUpdateDay(file.read(), day);
  return cached;
}

/** Another day's record reads as a fresh one. */
function parseUpdateDay(raw: unknown, day: string) {
  const stored = isJsonObject(raw) && raw.day === day ? raw : {};
  return {
    day,
    night_install: countOf(stored.night_install),
    night_skipped: countsOf(stored.night_skipped, NIGHT_SKIP_REASONS),
    card_shown: countOf(stored.card_shown),
    update_now: countsOf(stored.update_now, UPDATE_NOW_SOURCES),
    later: countOf(stored.later),
    deferred_until_appointment_ends: countOf(stored.deferred_until_appointment_ends),
    person_install: countOf(stored.person_install),
  };
}

function countOf(value: unknown): number {
  // Fractions are floored, and whatever isn't a positive finite number becomes 0, also a number
  // given as text.
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;
}

function countsOf(stored: unknown, known: string[]): Counts {
  const counts: Counts = {};
  // Several unknown keys add up: `{ moon: 1, sun: 2 }` becomes `{ other: 3 }`.
  for (const [key, value] of Object.entries(isJsonObject(stored) ? stored : {}))
    add(counts, known, key, countOf(value));
  return counts;
}

function add(counts: Counts, known: string[], key: string, more: number): void {
  const under = known.includes(key) ? key : "other";
  // A key appears with its first real count, so an empty object means that nothing has happened.
  if (more > 0) counts[under] = (counts[under] ?? 0) + more;
}
