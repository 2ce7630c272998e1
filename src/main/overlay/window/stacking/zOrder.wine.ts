/*
 * Runs the same reading and raising through the platform's desktop, on test windows opened for it.
 * The one test builds a stack step by step, first the overlay, then a taskbar over it, then a
 * pop-up, so each step relies on the order that the one before left.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { openTestWindow } from "../../../../../dev/wine/workstation.ts";
import { desktop } from "../../../platform/desktop.ts";
import { placeJustAbove, shouldRaise, zOrderNow } from "./zOrder.ts";

const rect = { x: 0, y: 0, width: 800, height: 600 };
const bottom = { x: 0, y: 560, width: 800, height: 40 };
const opened: number[] = [];
// Runs after a failed assertion too, so the test windows' processes don't outlive the test.
after(() => opened.forEach(desktop().killTree));

async function open(window: Parameters<typeof openTestWindow>[0]): Promise<string> {
  const { hwnd, pid } = await openTestWindow({ topmost: true, ...window });
  opened.push(pid);
  return hwnd;
}

test("a taskbar that covers the overlay is found and the overlay put above it, unless a pop-up is open", async () => {
  const overlay = await open({ title: "Overlay", rect });
  assert.deepEqual(zOrderNow(overlay, rect), { taskbar: "clear", taskbarHwnd: null, popup: null });

  // Covers the overlay's lowest 40 pixels, y 560 to 600, which is enough to count as overlap.
  const taskbar = await open({ title: "Taskbar", className: "Shell_TrayWnd", rect: bottom });
  const covered = zOrderNow(overlay, rect);
  assert.deepEqual(covered, { taskbar: "above", taskbarHwnd: taskbar, popup: null });
  assert.ok(shouldRaise(covered));
  assert.ok(placeJustAbove(overlay, taskbar));
  assert.equal(zOrderNow(overlay, rect).taskbar, "clear");
  assert.equal(desktop().windowBelow(overlay), taskbar);

  const popup = await open({ title: "Overflow", className: "NotifyIconOverflowWindow", rect: bottom });
  assert.equal(zOrderNow(overlay, rect).popup, "NotifyIconOverflowWindow");
  // Returns early because the overlay already lies directly above the taskbar, so the pop-up keeps
  // its place on top.
  assert.ok(placeJustAbove(overlay, taskbar));
  assert.equal(desktop().windowBelow(popup), overlay);
});
