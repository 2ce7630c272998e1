/*
 * Offers open times by testing a fixed list of starting hours against the visits of each day asked
 * for. A wished failure returns an empty list of slots. All slots carry the first provider,
 * whoever the visits belong to.
 */
import { dayFromToday, PROVIDERS, VISITS } from "../../../day.ts";
import type { Call } from "../../call.ts";
import type { CommandResult, Engine } from "../../Engine.ts";

const HOURS = ["08:00", "09:00", "10:00", "11:00", "13:00", "14:00", "15:00", "16:00"];

export const call: Call = {
  needs: ["pms", "pms-version", "duration"],
  takes: ["on-date", "days-ahead", "focus-hwnd"],
  switches: ["real", "fast-grid-only"],
  onScreen: true,
};

/** Reads the times at which nobody begins before the visit would be over, for one day or for the days to come. */
export default async function getAvailability(engine: Engine): Promise<CommandResult> {
  const { "on-date": onDate, "days-ahead": daysAhead = "0", duration } = engine.flags;
  await engine.think("Looking for gaps in the schedule.");
  await engine.click();
  if (engine.wishes.fails) return { success: false, detail: engine.wishes.fails.reason, slots: [] };
  // A given date wins over days-ahead. Otherwise today is counted in, so 2 gives three days and
  // the default 0 gives today alone.
  const days = onDate ? [onDate] : Array.from({ length: Number(daysAhead) + 1 }, (_, day) => dayFromToday(day));
  const [provider] = PROVIDERS;
  const slots = days.flatMap((date) => {
    const taken = VISITS.filter((visit) => dayFromToday(visit.day) === date).map((visit) => minuteOf(visit.time));
    const free = HOURS.filter((time) => {
      const start = minuteOf(time);
      // The end is exclusive: for 60 minutes from 09:00 (540), a visit at 09:30 (570) blocks the
      // time, but one at 10:00 (600) doesn't.
      return !taken.some((minute) => minute >= start && minute < start + Number(duration));
    });
    return free.map((time) => ({ date, time, providerName: `Dr. ${provider?.lastName}`, providerId: provider?.abbr }));
  });
  return { success: true, detail: `${slots.length} open times`, mode: "grid", slots };
}

/**
 * Minutes since midnight, so that times can be compared and added to: "13:30" gives 810.
 */
function minuteOf(time: string): number {
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  return 60 * hour + minute;
}
