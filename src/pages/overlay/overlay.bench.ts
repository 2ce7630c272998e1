import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { grounds } from "../../../dev/gallery/grounds.ts";
import { type OverlayPage, openOverlay, startBrowser } from "../../../dev/gallery/openOverlay.ts";
import { atMost } from "../../../test/cost/limits.ts";
import type { OverlayStep, PaintedOverlayState } from "../../shared/chrome/overlayState.ts";
import { initialProgressHud, progressHudView, reduceProgressHud } from "../../shared/progressHud/progressHud.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await startBrowser();
});
afterAll(() => browser.close());

interface TraceEvent {
  name: string;
  ts: number;
  dur?: number;
  tdur?: number;
  tid: number;
}

const SCRIPT_AND_LAYOUT = ["FunctionCall", "FireAnimationFrame", "TimerFire", "UpdateLayoutTree", "Layout"];

/** With a picture under its glass. */
async function openAt1080p(): Promise<OverlayPage> {
  const overlay = await openOverlay(browser, { viewport: { width: 1920, height: 1080 } });
  await overlay.send("OverlayShown");
  await overlay.send("AutomationLiveBackdrop", { ...(await overlay.screenOf(grounds.light)), seq: 1 });
  return overlay;
}

/** The page closes with its trace, so that the next one is alone in the browser. */
async function trace({ page }: OverlayPage, during: () => Promise<unknown>): Promise<TraceEvent[]> {
  const categories = ["devtools.timeline", "disabled-by-default-devtools.timeline.frame", "devtools.timeline.frame"];
  await browser.startTracing(page, { categories });
  await during();
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
  await page.context().close();
  return traceEvents;
}

test("with the ticker moving, a frame's script and layout take under 4 ms at 1920 x 1080", async () => {
  let least = Number.POSITIVE_INFINITY;
  // What else the computer does only adds time: one run under the limit tells enough.
  for (let run = 0; run < 5 && least >= 4; run += 1) {
    const overlay = await openAt1080p();
    await tell(overlay, 0, 20);
    const costs = frameCosts(await trace(overlay, () => tell(overlay, 20, 100))).sort((a, b) => a - b);
    expect(costs.length).toBeGreaterThan(50);
    least = Math.min(least, costs[Math.floor(costs.length * 0.99)] ?? Number.NaN);
  }
  atMost("ms of script and layout in 99 of 100 frames", least, 4);
}, 60_000);

test.each<[string, PaintedOverlayState]>([
  ["a card that waits for an answer", { kind: "question", options: ["Yes"], chrome: "card", glass: "frost" }],
  ["a prompt that holds still", { kind: "question", steady: true, chrome: "agent", glass: "frost" }],
  ["a paused run", { kind: "running", steps: [], pausedAtMs: 0, chrome: "agent", glass: "frost" }],
])("%s costs no frames", async (what, state) => {
  const overlay = await openAt1080p();
  await overlay.send("AutomationState", state);
  await overlay.page.waitForTimeout(2500);
  const events = await trace(overlay, () => overlay.page.waitForTimeout(2000));
  const frames = events.filter(({ name }) => name === "DrawFrame" || name === "BeginMainThreadFrame");
  atMost(`frames of ${what}`, frames.length, 0);
});

/** Processor time of each frame's script and layout, in milliseconds; what is nested counts once. */
function frameCosts(events: TraceEvent[]): number[] {
  const page = events.find(({ name }) => name === "BeginMainThreadFrame")?.tid;
  const costs: number[] = [];
  let end = 0;
  for (const { name, ts, dur = 0, tdur = dur } of events
    .filter(({ tid }) => tid === page)
    .sort((a, b) => a.ts - b.ts)) {
    if (name === "BeginMainThreadFrame") costs.push(0);
    if (!SCRIPT_AND_LAYOUT.includes(name) || ts < end || costs.length === 0) continue;
    end = ts + dur;
    costs.push((costs.pop() ?? 0) + tdur / 1000);
  }
  return costs;
}

/** A run as the program tells it: a word every 50 ms, a new step with every twelfth. */
async function tell({ page }: OverlayPage, from: number, to: number): Promise<void> {
  const startedAtMs = Date.now();
  let model = initialProgressHud(startedAtMs);
  const messages = Array.from({ length: to }, (_, tick) => {
    const steps = stepsAt(tick, startedAtMs);
    model = reduceProgressHud(model, { type: "state", kind: "running", steps, nowMs: startedAtMs + tick });
    return { state: { kind: "running", steps, chrome: "agent", glass: "frost" }, view: progressHudView(model) };
  });
  await page.evaluate((told) => {
    const next = (done: () => void) => {
      const message = told.shift();
      if (!message) return done();
      window.overlayTest.send("onAutomationState", message.state);
      window.overlayTest.send("onAutomationProgress", message.view);
      setTimeout(next, 50, done);
    };
    return new Promise<void>(next);
  }, messages.slice(from));
}

function stepsAt(tick: number, startedAtMs: number): OverlayStep[] {
  const words = "I look for the patient by birthday and then check the plan that the front desk put on file".split(" ");
  return Array.from({ length: Math.floor(tick / 12) + 1 }, (_, index) => ({
    id: String(index),
    title: `Read the insurance of patient number ${index + 1}`,
    startedAtMs,
    endedAtMs: index < Math.floor(tick / 12) ? startedAtMs + 1 : undefined,
    thoughts: "The list is open.",
    streamingThought: words.slice(0, 5 + (tick % 12)).join(" "),
  }));
}
