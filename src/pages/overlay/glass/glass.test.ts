import jpeg from "jpeg-js";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { grounds } from "../../../../dev/gallery/grounds.ts";
import { openOverlay, startBrowser } from "../../../../dev/gallery/openOverlay.ts";
import { progressFor } from "../../../../dev/gallery/states.ts";
import { plainJpeg } from "../../../../dev/practice/engine/pms/plainJpeg.ts";
import type { GlassMode, OverlayState } from "../../../shared/chrome/overlayState.ts";
import { type Colour, contrastRatio } from "../../shared/liftRules.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await startBrowser();
});
afterAll(() => browser.close());

const rect = { x: 0, y: 0, width: 1280, height: 720 };
const running: OverlayState = { kind: "running", steps: [{ id: "1", title: "Open the chart", startedAtMs: 0 }] };
const failure: OverlayState = { kind: "error", detail: "The schedule could not be read.", canRetry: true };
const grey = (value: number) => `data:image/jpeg;base64,${plainJpeg(value).toString("base64")}`;

async function open(glass: GlassMode) {
  const overlay = await openOverlay(browser, { viewport: rect });
  const { page } = overlay;
  const said: string[] = [];
  page.on("console", (line) => said.push(line.text()));
  await overlay.send("OverlayShown");
  return Object.assign(overlay, {
    said,
    async show(state: OverlayState, more = {}) {
      await overlay.send("AutomationState", { ...state, chrome: "agent", glass, ...more });
      await overlay.send("AutomationProgress", progressFor(state));
    },
    has: (marks: string) => page.waitForSelector(`:root${marks}`, { state: "attached" }),
    /** What a person sees there, over a page that is white. */
    async colours(clip: typeof rect): Promise<Colour[]> {
      await overlay.settle();
      const { data } = jpeg.decode(await page.screenshot({ clip, type: "jpeg", quality: 100 }));
      return Array.from({ length: data.length / 4 }, (_, at) => [...data.subarray(4 * at, 4 * at + 3)] as never);
    },
    [Symbol.asyncDispose]: () => page.context().close(),
  });
}

test.each(["blur", "frost"] as const)(
  "in %s the newest picture shows under notch and tab, and only there",
  async (glass) => {
    await using overlay = await open(glass);
    await overlay.show(running);
    const redAt = async (x: number, y: number) => (await overlay.colours({ x, y, width: 1, height: 1 }))[0]?.[0] ?? 0;
    await overlay.send("AutomationLiveBackdrop", { dataUrl: grey(30), rect: { ...rect, height: 400 }, seq: 1 });
    await overlay.has('[data-notchbd="ready"]:not([data-tabbd])');
    await overlay.send("AutomationLiveBackdrop", { dataUrl: grey(30), rect: { ...rect, height: 620 }, seq: 5 });
    await overlay.has('[data-tabbd="ready"]');
    await overlay.send("AutomationLiveBackdrop", { dataUrl: grey(250), rect, seq: 4 });
    await overlay.send("AutomationLiveBackdrop", { dataUrl: `${grey(250)}")`, rect, seq: 6 });
    await overlay.send("AutomationLiveBackdrop", { dataUrl: grey(0), rect, seq: 7 });
    await expect.poll(() => overlay.said).toContain("[hud] backdrop page=blank lane=progress n=1");
    expect(Math.max(await redAt(640, 62), await redAt(640, 658))).toBeLessThan(120);
    expect(Math.min(await redAt(640, 150), await redAt(100, 62))).toBeGreaterThan(245);

    const told = "[hud] glass top=frame bottom=frame hud=off frame=0,0,1280x620 view=1280x720";
    await expect.poll(() => overlay.said).toContain(told);
    await expect.poll(() => overlay.said.join("\n")).toMatch(/motion=full spin=\w+ gpu=(on|off) fps=\d+ vis=visible/);
    await overlay.send("AutomationLiveBackdrop", null);
    await overlay.has(":not([data-notchbd], [data-tabbd])");
  },
);

test("a decision takes a still until a live frame comes, and the next decision a still again", async () => {
  await using overlay = await open("frost");
  await overlay.show(failure);
  await overlay.send("AutomationBackdrop", { dataUrl: grey(30), seq: 5 });
  await overlay.send("AutomationBackdrop", { dataUrl: grey(250), seq: 4 });
  await overlay.send("AutomationBackdrop", { dataUrl: grey(250) });
  await overlay.has('[data-hud-ground="dark"]');
  await overlay.show(running);
  await overlay.show(failure);
  await overlay.has(":not([data-backdrop])");
  await overlay.send("AutomationBackdrop", { dataUrl: grey(250) });
  await overlay.has('[data-hud-ground="light"]');
  await overlay.send("AutomationBackdrop", { clear: true });
  await overlay.has(":not([data-backdrop], [data-hud-ground])");
});

test.each([
  ["blur", "light"],
  ["frost", "dark"],
] as const)("in %s a decision's words can be read over a busy %s screen", async (glass, ground) => {
  await using overlay = await open(glass);
  const { page } = overlay;
  await overlay.show(failure);
  await overlay.send("AutomationLiveBackdrop", { ...(await overlay.screenOf(grounds[ground])), seq: 1 });
  await overlay.has('[data-backdrop="ready"]');
  const ink: Colour =
    (await page.locator("html").getAttribute("data-hud-ground")) === "dark" ? [244, 240, 230] : [70, 38, 52];
  const words = await page.locator("#error-title").boundingBox();
  await page.locator("#pane-error").evaluate((pane) => pane.style.setProperty("opacity", "0"));
  const behind = await overlay.colours(words ?? rect);
  expect(Math.min(...behind.map((colour) => contrastRatio(ink, colour)))).toBeGreaterThanOrEqual(4.5);
});

test("the first paint waits for the seed, which serves notch and tab for 45 s and never a decision", async () => {
  await using overlay = await open("blur");
  const { clock } = overlay.page;
  await clock.install();
  await clock.pauseAt(Date.now() + 60_000);
  const painted = async () => (await overlay.reports()).some(([method]) => method === "overlayPainted");
  await overlay.show({ kind: "question" }, { glassSeed: true });
  await clock.runFor(400);
  expect(await painted()).toBe(false);
  void overlay.send("AutomationLiveBackdrop", { dataUrl: grey(200), rect, seq: -1, seed: true });
  await overlay.has('[data-notchbd="ready"]:not([data-backdrop])');
  await clock.runFor(100);
  expect(await painted()).toBe(true);
  await clock.fastForward(45_000);
  await overlay.has(":not([data-notchbd])");
});

test("a piece is masked only while it unfolds or folds", async () => {
  await using overlay = await open("frost");
  const card = overlay.page.locator("#card");
  const mask = () => card.evaluate((piece) => getComputedStyle(piece).maskImage);
  await overlay.show(failure);
  await overlay.has(":not([data-first-paint])");
  await expect.poll(mask).toBe("none");
  await overlay.show(running);
  expect(await mask()).toContain("gradient");
  await overlay.settle();
  const unfolding = await card.evaluate((piece) => {
    piece.classList.add("on");
    return getComputedStyle(piece).maskImage;
  });
  expect(unfolding).toContain("gradient");
});
