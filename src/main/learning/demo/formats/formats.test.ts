import { expect, test } from "vitest";
import { utterancesFromDeepgram } from "../../narration/speechService.ts";
import { isDeletableDemoSessionDir, validateDemoStartJson } from "../sessionFolder.ts";
import { coerceCompileSummary } from "./compileSummary.ts";
import { cuaPmsSlug, demoRepairStartArgs, plannerTaskIdFor } from "./engineArguments.ts";
import { segmentsOnRecorderClock } from "./transcript.ts";

test.each([
  ["/home/demo_sessions/A1.b_c-d", "A1.b_c-d", true],
  ["/home/x/../demo_sessions/a/", "a", true],
  ["demo_sessions/a", "a", false],
  ["/home/demo_sessions/b", "a", false],
  ["/home/Demo_Sessions/a", "a", false],
  ["/home/demo_sessions/../a", "a", false],
  ["/home/demo_sessions/..", "..", false],
  ["/home/demo_sessions/-a", "-a", false],
  [`/demo_sessions/${"a".repeat(81)}`, "a".repeat(81), false],
])("the guard: %s as the folder of %s is %s", (dir, id, deletable) => {
  expect(isDeletableDemoSessionDir(dir, id)).toBe(deletable);
  expect(validateDemoStartJson({ ok: true, demo_id: id, session_dir: dir }) !== null).toBe(deletable);
  expect(validateDemoStartJson({ ok: "true", demo_id: id, session_dir: dir })).toBeNull();
});

test("the service's result is read for what can be used", () => {
  const channels = (words?: object[]) => [{ alternatives: [{ transcript: " Hello ", words }] }];
  const odd = [
    { start: 2, end: 1, transcript: " a " },
    { start: "1", end: 2, transcript: "b" },
    { start: 1, end: 2 },
    7,
  ];
  const results = [
    { utterances: odd },
    { utterances: [], channels: channels() },
    { channels: channels() },
    { channels: channels([{ start: 1 }, { end: 3 }]) },
    { channels: [null] },
  ];
  expect(results.map((results) => utterancesFromDeepgram({ results }))).toEqual([
    [{ startSec: 2, endSec: 2, text: "a" }],
    [],
    [{ startSec: 0, endSec: 0, text: "Hello" }],
    [{ startSec: 1, endSec: 3, text: "Hello" }],
    [],
  ]);
});

test("speech is put on the recorder's clock, in order and never before its start", () => {
  const said = [
    { startSec: 1, endSec: 4, text: "later" },
    { startSec: 0.2, endSec: 1, text: "first" },
  ];
  expect(segmentsOnRecorderClock(said, 11_500, 10_000)[0]).toEqual({ t0_ms: 1700, t1_ms: 2500, text: "first" });
  expect(segmentsOnRecorderClock(said, 7000, 10_000)).toEqual([
    { t0_ms: 0, t1_ms: 1000, text: "later" },
    { t0_ms: 0, t1_ms: 0, text: "first" },
  ]);
});

test("a compile's summary keeps what is well-formed", () => {
  const intents = [" ", 3, ...Array(45).fill(" open ")];
  const result = { task_signature: " a::b ", steps: "4", intents, repaired: false, base_version: 2.5, version: 3 };
  expect(coerceCompileSummary(result)).toEqual({
    task_signature: "a::b",
    skill_version: 0,
    steps: 0,
    intents: Array(40).fill("open"),
    deleted_session: false,
    repaired: false,
    version: 3,
  });
  expect(coerceCompileSummary({ ...result, repaired: "true" })).not.toHaveProperty("version");
});

test("the engine is told its own names", () => {
  expect(["open-dental-cua", "open-dental", "medesync-cua"].map(cuaPmsSlug).join()).toBe(
    "opendental,opendental,medesync",
  );
  expect(["import-todays-charts", "find-x-y"].map(plannerTaskIdFor)).toEqual(["read_record", "find_x_y"]);
  expect(demoRepairStartArgs({ step: 3, code: "--x" })).toEqual(["--repair-step", "3", "--repair-code", "unknown"]);
});
