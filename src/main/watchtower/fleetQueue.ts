/** Anonymous counts of how the automation fares. They wait here until the web app has taken them. */

import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { FleetEvent } from "../../shared/channels/upkeep/fleet.ts";
import { parseJsonObject } from "../../shared/json.ts";
import { SKILL_TRUST_LEVELS } from "../../shared/runs/lane.ts";
import { userDataPath } from "../base/files/folders.ts";
import { appendLine, readLines, writeLines } from "../base/files/lineFile.ts";
import { log, messageOf } from "../base/log.ts";
import { oneAtATime } from "../base/time/oneAtATime.ts";

/**
 * Measured after each append, so the file may pass it by one line before it is trimmed.
 */
const MAX_QUEUE_BYTES = 5 * 1024 * 1024;
/**
 * Trimming needs both limits passed: a file over the byte limit with 5000 lines or fewer stays
 * whole.
 */
const LINES_KEPT = 5000;
const MAX_PEEKED = 200;

export type FleetEventDraft = Omit<FleetEvent, "event_id" | "ts">;

const slug = z.string().regex(/^[a-z0-9_-]{1,64}$/);
/** No field has room for a person's name. */
const draftSchema: z.ZodType<FleetEventDraft> = z.object({
  source: z.enum(["cua_task", "advisor", "doctor"]),
  kind: z.enum(["task_outcome", "ask_outcome", "invariant", "doctor_outcome"]),
  code: z.string().regex(/^[a-z0-9_.-]{1,40}$/),
  pms_id: slug.optional(),
  task_id: slug.optional(),
  ok: z.boolean().optional(),
  partial: z.boolean().optional(),
  duration_bucket: z.enum(["lt10s", "b10_60s", "b1_5m", "gt5m"]).optional(),
  skill_trust: z.enum(SKILL_TRUST_LEVELS).optional(),
  count: z.int().min(1).max(1000).optional(),
});

/**
 * Appending with its trim, and the read and rewrite of an acknowledgement, share this one queue.
 * Without it, an event appended between that read and rewrite would be lost. Peeking does not wait
 * in it.
 */
const inTurn = oneAtATime();

/** Never rejects, and nobody needs to wait for it. */
export async function enqueueFleetEvent(draft: FleetEventDraft): Promise<void> {
  // Parsing also strips unknown keys and puts the known ones in schema order; on a failure `data`
  // is undefined.
  const { data: fields } = draftSchema.safeParse(draft);
  if (!fields) {
    log("fleet-queue", `dropped invalid event (source=${draft?.source} kind=${draft?.kind} code=${draft?.code})`);
    return;
  }
  const line = JSON.stringify({ event_id: randomUUID(), ts: new Date().toISOString(), ...fields });
  await writeQueue("append", async (path) => {
    // Trimming belongs to the same turn as the append, so no acknowledgement gets in between.
    if ((await appendLine(path, line)) > MAX_QUEUE_BYTES) await trim(path);
  });
}

/** The oldest events, as they were stored. */
export async function peekFleetEvents(max = MAX_PEEKED): Promise<{ events: FleetEvent[] }> {
  // 1.9 gives 1 and 500 gives 200; zero, a negative number or NaN gives the full 200.
  const limit = max > 0 ? Math.min(Math.trunc(max), MAX_PEEKED) : MAX_PEEKED;
  const events: unknown[] = [];
  for (const line of await readLines(queuePath()).catch(() => [])) {
    // Counts parsed events, not lines, so broken lines use up none of the limit.
    if (events.length >= limit) break;
    const event = parseJsonObject(line);
    if (event) events.push(event);
  }
  return { events: events as FleetEvent[] };
}

/** Takes these events out, and with them every line that is no event. */
export async function ackFleetEvents(ids: string[]): Promise<{ removed: number }> {
  const taken = new Set<unknown>(Array.isArray(ids) ? ids : []);
  // With nothing to take out the file is left untouched, broken lines included.
  if (taken.size === 0) return { removed: 0 };
  const removed = await writeQueue("ack", async (path) => {
    const lines = await readLines(path).catch(() => null);
    // An unreadable file is not rewritten, which would replace it with an empty one.
    if (!lines) return 0;
    const events = lines.map((line) => ({ line, event: parseJsonObject(line) })).filter(({ event }) => event);
    // Keeps the original text of each line, so an event that stays is written back exactly as it
    // was stored.
    const left = events.filter(({ event }) => !taken.has(event?.event_id)).map(({ line }) => line);
    writeLines(path, left);
    // Broken lines are gone from both counts: with a, b and a torn line stored, taking out a gives
    // 2 - 1 = 1.
    return events.length - left.length;
  });
  return { removed: removed ?? 0 };
}

/** One write at a time, in the order asked; one that fails is logged and stops no other. */
function writeQueue<T>(name: string, write: (path: string) => Promise<T>): Promise<T | undefined> {
  const path = queuePath();
  // The catch turns a failure into undefined, which `ackFleetEvents` reports as 0 removed.
  return inTurn(() => write(path)).catch((error) => void log("fleet-queue", `${name} failed: ${messageOf(error)}`));
}

/**
 * Called from within an append's turn, so it writes directly instead of asking `writeQueue` for
 * another.
 */
async function trim(path: string): Promise<void> {
  const lines = await readLines(path);
  if (lines.length <= LINES_KEPT) return;
  // The newest lines are at the end: of 6001 the first 1001 go.
  writeLines(path, lines.slice(-LINES_KEPT));
  log(
    "fleet-queue",
    `trimmed ${lines.length - LINES_KEPT} oldest events (queue exceeded ${MAX_QUEUE_BYTES} bytes; health counters, oldest-first loss OK)`,
  );
}

function queuePath(): string {
  return userDataPath("fleet", "queue.jsonl");
}
