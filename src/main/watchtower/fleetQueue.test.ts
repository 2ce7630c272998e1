/*
 * Checks the event queue through its file: raw text or queued events go in, and the stored lines
 * are compared with what peeking and acknowledging report. The helpers share one path, so a test
 * can plant broken lines there before the queue reads them.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { expect, it } from "vitest";
import { freshHome } from "../../../test/support/freshHome.ts";
import { userDataPath } from "../base/files/folders.ts";
import { ackFleetEvents, enqueueFleetEvent, type FleetEventDraft, peekFleetEvents } from "./fleetQueue.ts";

const inHome = freshHome();
/**
 * Starts from a valid event, so a test names just the field it spoils; the cast lets wrong types
 * reach the schema.
 */
const queue = (fields: object) =>
  enqueueFleetEvent({ source: "cua_task", kind: "task_outcome", code: "replay", ...fields } as FleetEventDraft);
const stored = () => readFileSync(userDataPath("fleet", "queue.jsonl"), "utf8");

function store(text: string): void {
  mkdirSync(userDataPath("fleet"), { recursive: true });
  writeFileSync(userDataPath("fleet", "queue.jsonl"), text);
}

it("writes the known fields in their order, and drops an event with one that is wrong", async () => {
  const wrong = [
    { pms_id: null },
    { count: 0 },
    { count: 2.5 },
    { code: "Replay" },
    { code: "x".repeat(41) },
    { kind: "chat" },
  ];
  // The unknown `patient` and the caller's own `event_id` are stripped, so the random id stands.
  await Promise.all([...wrong, { count: 2, patient: "Marie", event_id: "mine", ok: true }].map(queue));
  expect(stored()).toMatch(
    /^\{"event_id":"[0-9a-f-]{36}","ts":"[^"]{24}","source":"cua_task","kind":"task_outcome","code":"replay","ok":true,"count":2\}\n$/,
  );
});

it("loses no event to a torn line or to an acknowledgement that comes between", async () => {
  store('{"event_id":"a"}\nnull\n7\n[]\n\n{ "event_id": "b", "code": "kept" }\n{"event_id":"c","co');
  expect((await peekFleetEvents(1.9)).events).toEqual([{ event_id: "a" }]);
  const [, acked] = await Promise.all([
    queue({ code: "first" }),
    ackFleetEvents(["a", "c"]),
    queue({ code: "second" }),
  ]);
  // Only "a" counts: the torn "c" goes too, but was never an event.
  expect(acked).toEqual({ removed: 1 });
  expect((await peekFleetEvents(0)).events.map(({ code }) => code)).toEqual(["kept", "first", "second"]);
  expect(stored()).toMatch(/^\{ "event_id": "b", "code": "kept" \}\n.*\n.*\n$/);
});

// A line is the letters plus 12 bytes. 6000 × 1012 passes 5 MiB and is trimmed; 6000 × 22 does
// not; 3000 × 2012 does, but has too few lines to trim.
it.each([
  [6000, 1000, 5000],
  [6000, 10, 6001],
  [3000, 2000, 3001],
])("of %i lines of %i letters and one more keeps the newest %i", async (lines, letters, kept) => {
  store(`{"code":"${"x".repeat(letters)}"}\n`.repeat(lines));
  await queue({ code: "newest" });
  const left = stored().trimEnd().split("\n");
  expect([left.length, left.at(-1)?.includes("newest")]).toEqual([kept, true]);
  expect((await peekFleetEvents(500)).events).toHaveLength(200);
});

it("disturbs nobody where it can't write", async () => {
  // An empty file takes the folder's name, so nothing can be stored beneath it.
  writeFileSync(inHome("Corvane Tarnel"), "");
  await queue({});
  expect([await peekFleetEvents(), await ackFleetEvents(["a"])]).toEqual([{ events: [] }, { removed: 0 }]);
});
