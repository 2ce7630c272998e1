import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { lowestContrast } from "../../../dev/gallery/contrast.ts";
import { startBrowser } from "../../../dev/gallery/openOverlay.ts";
import { callView, liveCallScenes, openSideCard, snippetScenes } from "../../../dev/gallery/sideCards.ts";
import type { LiveCallView } from "../../shared/channels/clinic/automation.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await startBrowser();
});
afterAll(() => browser.close());

const cards = [liveCallScenes, snippetScenes];
const scenes = cards.flatMap((card) => Object.keys(card.scenes).map((scene) => ({ ...card, scene })));

test.each(scenes)("$page, $scene: can be read, and all of it stays on the card", async (card) => {
  const { page } = await openSideCard(browser, card, card.scene);
  const lowest = await lowestContrast(page);
  expect(lowest.contrast, lowest.text).toBeGreaterThanOrEqual(4.5);
  const spills = (parts: Element[]) => parts.filter((part) => part.scrollWidth > part.clientWidth).length;
  expect(await page.locator("#card, #feed, #snippet").evaluateAll(spills)).toBe(0);
  expect(await page.locator("#card").evaluate((part) => part.scrollHeight - part.clientHeight)).toBe(0);
  expect((await page.locator("#feed, #snippet").boundingBox())?.height).toBeGreaterThan(120);
  expect(await page.locator("img").count()).toBe(0);
  await page.context().close();
});

test.each(cards)("$page is dragged by its head, and not by what is read", async (card) => {
  const opened = await openSideCard(browser, card);
  await opened.page.locator("#feed, #snippet").click();
  await opened.page.locator("#title").click();
  await opened.page.mouse.move(10, 10);
  expect((await opened.reports()).map(String)).toEqual([
    "setOverlayMouseInteractive,true",
    "startOverlayDrag",
    "endOverlayDrag",
    "setOverlayMouseInteractive,false",
  ]);
});

test("a call's transcript grows in place, is redrawn when corrected, and leaves a reader where they are", async () => {
  const card = await openSideCard(browser, liveCallScenes);
  const { page } = card;
  const show = async (changes: Partial<LiveCallView>) => {
    await card.send("LiveCallState", { view: callView(changes), cua: null });
    await card.settle();
  };
  const lines = (count: number, day = "Monday") =>
    Array.from({ length: count }, () => ({ role: "caller" as const, text: `I would like to come in on ${day}` }));
  const fromEnd = () =>
    page.locator("#feed").evaluate((feed) => feed.scrollHeight - feed.scrollTop - feed.clientHeight);

  await show({ transcript: lines(198), partial: { role: "assistant", text: "Let me" } });
  expect(await page.locator("#caller").innerText()).toMatch(/MO\s+Maya Okafor\s+\(555\) 010-0142\s+Verified/);
  expect([await page.locator(".msg.fresh").count(), await fromEnd()]).toEqual([1, 0]);
  const first = await page.locator(".msg").first().elementHandle();
  await page.locator("#feed").evaluate((feed) => feed.scrollTo(0, 0));
  await card.settle();
  await show({ transcript: lines(200) });
  expect([await first?.evaluate((bubble) => bubble.isConnected), await page.locator(".msg").count()]).toEqual([
    true,
    200,
  ]);
  expect(await fromEnd()).toBeGreaterThan(1000);

  await show({ transcript: lines(200, "Friday") });
  expect(await page.locator("#feed").innerText()).not.toContain("Monday");
  await show({ callId: "call-2", transcript: [], callerName: " ", callerNumber: "12345", verified: false });
  expect(await page.locator("#card").innerText()).toMatch(/Unknown caller\s+12345\s+On the line/);
});
