import { beforeEach, expect, it } from "vitest";
import type { OverlayStep } from "../../../shared/chrome/overlayState.ts";
import { StepTimeline } from "./StepTimeline.ts";

let shown: OverlayStep[][];
const show = (steps: OverlayStep[]) => shown.push(steps);
const titles = () => shown.at(-1)?.map(({ title }) => title);
const event = (fields: object) => `[step-event] ${JSON.stringify(fields)}`;
const closedWarmup: OverlayStep = { id: "warmup-plan", title: "Planning", startedAtMs: 1, endedAtMs: 2 };

beforeEach(() => {
  shown = [];
});

it("puts early thoughts, then the engine's own steps, under the work", () => {
  const timeline = new StepTimeline({ id: "driving", title: "Working", showsTurns: true, show });
  timeline.read("[thought] Looking around");
  timeline.read(event({ n: 1, phase: "start" }));
  expect(shown).toEqual([]);

  timeline.start([closedWarmup]);
  expect(shown.at(-1)?.at(-1)).toMatchObject({ title: "Working", thoughts: "Looking around" });
  timeline.read('[thought-delta] {"t":"Opening the"}');
  expect(shown.at(-1)?.at(-1)).toMatchObject({ title: "Working", streamingThought: "Opening the" });

  timeline.read(event({ n: 2, phase: "start", titles: "own" }));
  timeline.read(event({ n: 2, title: "Open the schedule" }));
  timeline.read("[thought] Found it");
  timeline.read("[agentic] noise");
  expect(shown.at(-1)?.at(-1)).toMatchObject({ title: "Open the schedule", titles: "own", thoughts: "Found it" });
  timeline.read(event({ n: 2, phase: "end", summary: "executed" }));
  const count = shown.length;
  timeline.read("[thought] between two steps");
  timeline.read('[thought-delta] {"t":"between"}');
  expect(shown).toHaveLength(count);

  timeline.read(event({ n: 3, phase: "start" }));
  expect(titles()).toEqual(["Planning", "Working", "Open the schedule", "Step 3"]);
  expect(shown.at(-1)?.[2]).toMatchObject({ endedAtMs: expect.any(Number) });
  expect(timeline.lastStep).toBe(3);
});

it("shows nothing once it is closed, also when the warm-up ends late", () => {
  const timeline = new StepTimeline({ id: "driving", title: "Working", showsTurns: true, show });
  timeline.close();
  timeline.start([closedWarmup]);
  expect(shown).toEqual([]);
});

it("keeps to one step where single steps are not shown", () => {
  const timeline = new StepTimeline({ id: "booking", title: "Booking", showsTurns: false, show });
  timeline.start();
  timeline.read(event({ n: 1, phase: "start" }));
  timeline.read("[thought] Looking for the slot");
  expect(shown.at(-1)).toMatchObject([{ title: "Booking", thoughts: "Looking for the slot" }]);
});
