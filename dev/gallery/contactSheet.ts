import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser } from "playwright-core";
import type { GlassMode, OverlayChrome } from "../../src/shared/chrome/overlayState.ts";
import { grounds } from "./grounds.ts";
import { openOverlay, startBrowser } from "./openOverlay.ts";
import { POINTER_GEOMETRY, photographPointer, pointerScenes } from "./pointer.ts";
import { liveCallScenes, openSideCard, type SideCardScenes, snippetScenes } from "./sideCards.ts";
import { progressFor, recordedStates } from "./states.ts";

const target = join(import.meta.dirname, "../../build/contact-sheet");

interface Sheet {
  name: string;
  chrome: OverlayChrome;
  width: number;
  height: number;
  scale: number;
  glass?: GlassMode;
}

const sheets: Sheet[] = [
  { name: "card-100", chrome: "card", width: 690, height: 412, scale: 1 },
  { name: "card-200", chrome: "card", width: 690, height: 412, scale: 2 },
  { name: "display-100", chrome: "agent", width: 1366, height: 768, scale: 1 },
  { name: "display-frost", chrome: "agent", width: 1366, height: 768, scale: 1, glass: "frost" },
  { name: "display-200", chrome: "agent", width: 960, height: 540, scale: 2 },
  { name: "display-narrow", chrome: "agent", width: 640, height: 480, scale: 1 },
];

const wanted = process.argv.slice(2);
const browser = await startBrowser();
try {
  rmSync(target, { recursive: true, force: true });
  mkdirSync(target, { recursive: true });
  for (const sheet of sheets) if (wanted.length === 0 || wanted.includes(sheet.name)) await makeSheet(browser, sheet);
  for (const card of [liveCallScenes, snippetScenes]) {
    if (wanted.length === 0 || wanted.includes(card.page)) await makeSideSheet(browser, card);
  }
  if (wanted.length === 0 || wanted.includes("pointer")) await makePointerSheet(browser);
} finally {
  await browser.close();
}
console.log(`Contact sheets: ${target}`);

function makeSheet(browser: Browser, sheet: Sheet): Promise<void> {
  const names = Object.entries(recordedStates())
    .filter(([, state]) => sheet.chrome === "agent" || state.kind !== "recording")
    .map(([name]) => name);
  return layOut(browser, sheet, names, sheet.chrome === "card" ? 3 : 2, (name, ground) =>
    photograph(browser, sheet, name, ground),
  );
}

function makeSideSheet(browser: Browser, card: SideCardScenes): Promise<void> {
  return layOut(
    browser,
    { name: card.page, width: card.width, scale: 1 },
    Object.keys(card.scenes),
    2,
    async (name) => {
      const { page } = await openSideCard(browser, card, name);
      return page.screenshot({ omitBackground: true }).finally(() => page.context().close());
    },
  );
}

function makePointerSheet(browser: Browser): Promise<void> {
  const sheet = { name: "pointer", width: POINTER_GEOMETRY.width, scale: 2 };
  return layOut(browser, sheet, Object.keys(pointerScenes), 4, (name) => photographPointer(browser, name));
}

/** Every state over both grounds, in pictures of a few rows. */
async function layOut(
  browser: Browser,
  sheet: Pick<Sheet, "name" | "width" | "scale">,
  names: string[],
  perPicture: number,
  pictureOf: (name: string, ground: string) => Promise<Buffer>,
): Promise<void> {
  const page = await browser.newPage({
    viewport: { width: sheet.width * 2 + 24, height: 600 },
    deviceScaleFactor: sheet.scale,
  });
  for (let first = 0; first < names.length; first += perPicture) {
    const rows = names
      .slice(first, first + perPicture)
      .map((name) => makeRow(name, (ground) => pictureOf(name, ground), sheet.width));
    await page.setContent(`<style>
      body { margin: 8px; font: 600 14px sans-serif; background: #999 }
      section { display: flex; gap: 8px } div { line-height: 0 } h2 { font-size: 14px; margin: 8px 0 4px }
      </style>${(await Promise.all(rows)).join("")}`);
    const path = join(target, `${sheet.name}-${String(first / perPicture + 1).padStart(2, "0")}.png`);
    writeFileSync(path, await page.screenshot({ fullPage: true }));
  }
  await page.close();
}

async function makeRow(name: string, pictureOver: (ground: string) => Promise<Buffer>, width: number): Promise<string> {
  const over = async (ground: string) => {
    const overlay = `<img src="data:image/png;base64,${(await pictureOver(ground)).toString("base64")}" width="${width}">`;
    return `<div style="background: center / 100% 100% url('${ground}')">${overlay}</div>`;
  };
  return `<h2>${name}</h2><section>${await over(grounds.light)}${await over(grounds.dark)}</section>`;
}

/** The window alone, with that ground under its glass, and clear where the screen shows through. */
async function photograph(browser: Browser, sheet: Sheet, name: string, ground: string): Promise<Buffer> {
  const { width, height, scale, chrome, glass = "blur" } = sheet;
  const overlay = await openOverlay(browser, { viewport: { width, height }, deviceScaleFactor: scale });
  const { page } = overlay;
  const states = recordedStates();
  const state = states[name];
  if (!state) throw new Error(`No state "${name}"`);
  await overlay.send("OverlayShown");
  // A result shows what the run left behind.
  if (states.running && ["success", "settle"].includes(state.kind)) {
    await overlay.send("AutomationState", { ...states.running, chrome, glass });
  }
  await overlay.send("AutomationState", { ...state, chrome, glass });
  if (chrome === "agent") await overlay.send("AutomationProgress", progressFor(state));
  if (chrome === "agent") await overlay.send("AutomationLiveBackdrop", { ...(await overlay.screenOf(ground)), seq: 1 });
  await overlay.send("ScribeLevel", 0.5);
  await page.waitForTimeout(700);
  const grow = (await overlay.reports()).findLast(([method]) => method === "setOverlayGrow")?.[1];
  if (grow) await page.setViewportSize({ width, height: height + Math.min(450, Number(grow)) });
  await page.waitForTimeout(900);
  const picture = await page.screenshot({ omitBackground: true });
  await page.context().close();
  return picture;
}
