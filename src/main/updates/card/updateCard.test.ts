import { mkdirSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { BrowserWindow } from "electron";
import { afterEach, expect, test, vi } from "vitest";
import { callView } from "../../../../dev/gallery/sideCards.ts";
import { until } from "../../../../test/patience.ts";
import { inPage, press, sees, stateOf, useOwnWindows } from "../../../../test/support/ownWindows.ts";
import { openAutomationOverlay } from "../../overlay/openAutomationOverlay.ts";
import { destroyLiveCallOverlay, updateLiveCallOverlay } from "../../overlay/side/liveCall.ts";
import { takeRole, windowOf } from "../../webApp/windows.ts";
import { updateCardBounds } from "./place.ts";
import { hideUpdateCard, setUpdateCardChoiceHandler, showUpdateCard, updateCardOnScreen } from "./updateCard.ts";

type Pictures = typeof import("../../../../dev/electron/desk/picture.ts");
const { screenPicture }: Pictures = createRequire(import.meta.url)("../../../../dev/electron/desk/picture.ts");

useOwnWindows();
afterEach(hideUpdateCard);

const ground = () => inPage<string>("update-card", "getComputedStyle(card).backgroundColor");

async function cardOver(colour: string): Promise<BrowserWindow> {
  const main = new BrowserWindow({ x: 0, y: 0, width: 1920, height: 1040, frame: false });
  takeRole("main", main);
  await main.loadURL(`data:text/html,<body style="background:${colour};color:gray">${"Roe, Alex 9:30 ".repeat(1500)}`);
  showUpdateCard("available");
  await sees("update-card", "Later");
  return main;
}

test.each([
  ["white", /^rgba\(255, 255, 255, 0\.66\d*\)$/],
  ["black", /^rgba\(0, 0, 0, 0\.66\d*\)$/],
])("over a %s screen the card takes that ground, keeps it, and tells what was pressed", async (colour, expected) => {
  const chosen = vi.fn();
  setUpdateCardChoiceHandler(chosen);
  await cardOver(colour);
  await until(async () => expected.test(await ground()));
  await until(() => inPage("update-card", "document.getAnimations().length === 0"));
  const pictures = join(import.meta.dirname, "../../../../build/pictures");
  mkdirSync(pictures, { recursive: true });
  writeFileSync(join(pictures, `update-card-over-${colour}.png`), await screenPicture());

  await inPage("update-card", 'updateCard.choose("uninstall")');
  await press("update-card", "Later");
  await until(() => chosen.mock.calls.length);
  showUpdateCard("disk_full");
  await sees("update-card", "Corvane can't update: the disk is too full");
  showUpdateCard("after_appointment");
  await sees("update-card", "Corvane will update when this appointment ends");
  expect(await inPage("update-card", "text.scrollWidth - text.clientWidth")).toBe(0);
  expect(await ground()).toMatch(expected);
  expect([chosen.mock.calls, stateOf("update-card")?.focused]).toEqual([[["later"]], false]);
});

test("it steps aside for a run and comes back; a crash or the main window's end leaves no window", async () => {
  const main = await cardOver("white");
  const overlay = openAutomationOverlay(undefined, { cursorRing: false });
  vi.advanceTimersByTime(1500);
  expect(updateCardOnScreen()).toBe(false);
  overlay.destroy();
  vi.advanceTimersByTime(1500);
  await sees("update-card", "Later");

  updateLiveCallOverlay(callView());
  openAutomationOverlay();
  vi.advanceTimersByTime(1500);
  expect(updateCardOnScreen()).toBe(false);
  destroyLiveCallOverlay();
  vi.advanceTimersByTime(1500);
  await sees("update-card", "Later");

  windowOf("update-card")?.webContents.forcefullyCrashRenderer();
  await until(() => !updateCardOnScreen());
  vi.advanceTimersByTime(1500);
  await sees("update-card", "Later");
  main.destroy();
  expect(BrowserWindow.getAllWindows()).toEqual([]);
});

test("it stands in the corner, or above a support message there", () => {
  const place = (avoid: Electron.Rectangle | null) =>
    updateCardBounds({ x: 0, y: 0, width: 1920, height: 1040 }, { width: 420, height: 104 }, avoid);
  expect(place(null)).toMatchObject({ x: 1484, y: 920 });
  expect(place({ x: 1400, y: 700, width: 500, height: 300 })).toMatchObject({ x: 1484, y: 580 });
});
