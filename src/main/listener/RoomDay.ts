import { localDay } from "../base/time/localDay.ts";
import { fields } from "./detector/logLines.ts";
import { roomLog } from "./roomLog.ts";

type Tally = Record<string, number>;

export type RoomDayCounts = ReturnType<typeof freshCounts>;

/** What the listener has done today. It is kept in memory only, and goes to the log at midnight. */
export class RoomDay {
  counts = freshCounts();
  /** Each "Not an appointment" makes the detector more careful for the rest of the day. */
  dismissals = 0;
  #day: string | null = null;

  roll(now: number): void {
    const day = localDay(now);
    if (this.#day !== null && day !== this.#day) {
      roomLog(`day summary ${formatDayCounts(this.counts)} dismissals=${this.dismissals}`);
      if (this.dismissals > 0) roomLog(`new day — dismissals ${this.dismissals} → 0`);
      this.counts = freshCounts();
      this.dismissals = 0;
    }
    this.#day = day;
  }
}

export function countUnder(tally: Tally, key: string): void {
  tally[key] = (tally[key] ?? 0) + 1;
}

function freshCounts() {
  return {
    prompts: 0,
    autoStarts: 0,
    cancels: {} as Tally,
    answers: {} as Tally,
    checks: { visit: 0, not_visit: 0, unsure: 0, no_words: 0, unavailable: 0, busy: 0, timeout: 0, signed_out: 0 },
    starts: {} as Tally,
    captureFailures: {} as Tally,
    micBusyEpisodes: 0,
    listeningSeconds: 0,
    loose_triggers: 0,
    loose_confirmed: 0,
    loose_withdrawn: 0,
    loose_interrupted: 0,
  };
}

function formatDayCounts(counts: RoomDayCounts): string {
  const pairs = (tally: Tally) =>
    Object.entries(tally)
      .filter(([, count]) => count > 0)
      .map(([key, count]) => `${key}:${count}`)
      .join(",") || "-";
  return fields({
    prompts: counts.prompts,
    auto: counts.autoStarts,
    cancels: pairs(counts.cancels),
    answers: pairs(counts.answers),
    checks: pairs(counts.checks),
    starts: pairs(counts.starts),
    capture_failures: pairs(counts.captureFailures),
    mic_busy: counts.micBusyEpisodes,
    listened: `${Math.round(counts.listeningSeconds / 60)}min`,
    loose: [counts.loose_triggers, counts.loose_confirmed, counts.loose_withdrawn, counts.loose_interrupted].join("/"),
  });
}
