/*
 * Tries the reading and changing of the window order on a simulated desktop. Each test starts with
 * one topmost window over the whole display; windows opened later land above it, where the walk
 * from the top down meets them.
 */
import { beforeEach, expect, it } from "vitest";
import { PracticeDesktop } from "../../../../../dev/practice/desktop/PracticeDesktop.ts";
import { useDesktop } from "../../../platform/desktop.ts";
import { placeJustAbove, shouldRaise, zOrderNow } from "./zOrder.ts";

const display = { x: 0, y: 0, width: 1920, height: 1080 };
const taskbar = { title: "", className: "Shell_TrayWnd", rect: { ...display, y: 1040, height: 40 }, topmost: true };
let desktop: PracticeDesktop;
let ours: string;

beforeEach(() => {
  desktop = new PracticeDesktop();
  useDesktop(desktop);
  ours = desktop.openWindow({ title: "Automation", rect: display, topmost: true });
});

const read = () => zOrderNow(ours, display);

it("finds the taskbar that covers the window, and no other", () => {
  expect(read()).toEqual({ taskbar: "clear", taskbarHwnd: null, popup: null });
  // Starts at x = 1920, just where our window ends; edges that only touch don't count as overlap.
  desktop.openWindow({ ...taskbar, className: "Shell_SecondaryTrayWnd", rect: { ...taskbar.rect, x: 1920 } });
  expect(read().taskbar).toBe("clear");
  const bar = desktop.openWindow(taskbar);
  expect(read()).toEqual({ taskbar: "above", taskbarHwnd: bar, popup: null });
  desktop.changeWindow(bar, { visible: false });
  expect(read().taskbar).toBe("clear");
});

it("leaves the order alone while a menu is open", () => {
  desktop.openWindow(taskbar);
  const menu = desktop.openWindow({ title: "", className: "#32768", topmost: true });
  expect(read().popup).toBe("#32768");
  expect(shouldRaise(read())).toBe(false);
  // Still in the stack, but not drawn, so it no longer holds the raise back.
  desktop.changeWindow(menu, { cloaked: true });
  expect(shouldRaise(read())).toBe(true);
});

it("gives up after 600 windows", () => {
  // The walk stops after 600 entries, one short of reaching ours, so without a taskbar among them
  // the answer can't be "clear".
  for (let i = 0; i < 601; i += 1) desktop.openWindow({ title: "", topmost: true });
  expect(read().taskbar).toBe("unknown");
});

it.each([true, false])("puts the window right above the taskbar, another window above it: %s", (withNeighbour) => {
  const bar = desktop.openWindow(taskbar);
  // "0" is the handle for no window: then ours goes to the top of the topmost windows instead of
  // below a neighbour.
  const neighbour = withNeighbour ? desktop.openWindow({ title: "Clock", topmost: true }) : "0";
  expect(placeJustAbove(ours, bar)).toBe(true);
  expect(desktop.windowAbove(bar)).toBe(ours);
  expect(desktop.windowAbove(ours)).toBe(neighbour);
  // Repeating it changes nothing, since ours is already the bar's direct neighbour.
  expect(placeJustAbove(ours, bar)).toBe(true);
  expect(read().taskbar).toBe("clear");
});
