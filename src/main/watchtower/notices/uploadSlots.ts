// A workstation sends only a few recordings a day by itself: each can be hundreds of megabytes of the clinic's line.
import { join } from "node:path";
import { z } from "zod";
import { jsonFile } from "../../base/files/jsonFile.ts";
import { log, messageOf } from "../../base/log.ts";
import { watchtowerRoot } from "../journal/journalIndex.ts";

export const AUTO_UPLOAD_DAILY_LIMIT = 5;
export const AUTO_UPLOAD_COUNTER_FILE = "auto-ticket-uploads.json";

const counterSchema = z.object({ day: z.string(), count: z.number().min(0).transform(Math.floor) });

/** Takes one of the day's slots, if one is left. Reads and writes in one turn, so no two requests meet. */
export async function tryConsumeAutoUploadSlot({
  dir = watchtowerRoot(),
  limit = AUTO_UPLOAD_DAILY_LIMIT,
  nowMs = Date.now(),
} = {}): Promise<boolean> {
  const day = utcDayFromMs(nowMs);
  const counter = jsonFile(() => join(dir, AUTO_UPLOAD_COUNTER_FILE), {
    schema: counterSchema,
    fallback: () => ({ day, count: 0 }),
    compact: true,
    lastLineFeed: false,
  });
  const stored = counter.read();
  const taken = stored.day === day ? stored.count : 0;
  if (taken >= limit) return false;
  try {
    counter.update(() => ({ day, count: taken + 1 }));
  } catch (error) {
    log("autoTicket", `upload counter write failed (allowing upload): ${messageOf(error)}`);
  }
  return true;
}

export function utcDayFromMs(ms: number): string {
  return new Date(ms).toISOString().slice(0, 10);
}
