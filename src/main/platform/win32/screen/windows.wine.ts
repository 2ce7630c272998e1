import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import {
  isKeyDown,
  openOwnWindow,
  openTestWindow,
  person,
  type TestWindow,
} from "../../../../../dev/wine/workstation.ts";
import { until } from "../../../../../test/patience.ts";
import type { InputEvent } from "../../contract.ts";
import { desktop, nativeWindowAvailable } from "../../desktop.ts";
import { forceForeground, foregroundOwner } from "../../foreground.ts";

let chart: TestWindow;
let taskbar: TestWindow;
before(async () => {
  chart = await openTestWindow({ title: "Open Dental - Côté, Zoë - 1234" });
  taskbar = await openTestWindow({ title: "Taskbar", className: "Shell_TrayWnd", topmost: true });
});
after(() => {
  for (const { pid } of [chart, taskbar]) desktop().killTree(pid);
});

test("a window is found by its title, with all that is asked of it", () => {
  assert.ok(nativeWindowAvailable());
  const window = desktop()
    .enumVisibleTitledWindows()
    .find(({ title }) => /Côté, Zoë/.test(title));
  assert.deepEqual(window, {
    hwnd: chart.hwnd,
    title: "Open Dental - Côté, Zoë - 1234",
    pid: chart.pid,
    exe: "node.exe",
    className: "TarnelTestWindow",
    visible: true,
    minimised: false,
    responding: true,
    rect: { x: 50, y: 50, width: 400, height: 300 },
  });
  assert.equal(desktop().findWindow("1"), null);
  assert.equal(desktop().findWindow("no handle"), null);
});

test("windows take the foreground in turn, by every rung", async () => {
  for (const window of [chart, taskbar, chart]) {
    assert.deepEqual(await forceForeground(window.hwnd), { ok: true, method: "plain" });
    assert.deepEqual(foregroundOwner(), { hwnd: window.hwnd, pid: window.pid, exe: "node.exe" });
  }
  assert.ok(await desktop().setForegroundAttached(taskbar.hwnd));
  assert.ok(await desktop().setForegroundAttached(chart.hwnd));
});

test("the handlers of our own window never run inside a change of the foreground", async () => {
  const own = openOwnWindow("Ours");
  try {
    for (const change of [desktop().setForeground, desktop().setForegroundAttached]) {
      for (const { hwnd } of [chart, own]) {
        const { length } = own.activations;
        assert.ok(await change(hwnd));
        await until(() => own.activations.length > length);
      }
    }
    assert.deepEqual(new Set(own.activations), new Set(["from the message loop"]));
  } finally {
    own.close();
  }
});

test("a window is maximised, and restored", async () => {
  desktop().showWindow(chart.hwnd, "maximise");
  await until(() => (desktop().windowRect(chart.hwnd)?.width ?? 0) > 1000);
  desktop().showWindow(chart.hwnd, "restore");
  await until(() => desktop().windowRect(chart.hwnd)?.width === 400);
});

test("windows are reordered without being activated, and the order is read back", async () => {
  await desktop().setForeground(taskbar.hwnd);
  assert.deepEqual(visibleFromTop(), [taskbar.hwnd, chart.hwnd]);
  assert.ok(desktop().placeBelow(chart.hwnd, "-1"));
  assert.deepEqual(visibleFromTop(), [chart.hwnd, taskbar.hwnd]);
  assert.equal(desktop().getForegroundWindow(), taskbar.hwnd);
  assert.ok((desktop().extendedStyle(chart.hwnd) ?? 0) & 0x8);
  assert.ok(desktop().placeBelow(chart.hwnd, taskbar.hwnd));
  assert.deepEqual(visibleFromTop(), [taskbar.hwnd, chart.hwnd]);
});

test("a window's styles are read and changed by its handle, and what it shows to captures is read", () => {
  const layered = 0x80000;
  const style = desktop().extendedStyle(chart.hwnd) ?? 0;
  assert.ok(desktop().setExtendedStyle(chart.hwnd, style | layered));
  assert.equal(desktop().extendedStyle(chart.hwnd), style | layered);
  assert.equal(desktop().displayAffinity(chart.hwnd), 0);
  assert.equal(desktop().isCloaked(chart.hwnd), false);
  assert.equal(desktop().className(taskbar.hwnd), "Shell_TrayWnd");
  desktop().disableTransitions(chart.hwnd);
});

test("keys and mouse are heard wherever they land, and our own keys are told apart", async () => {
  await desktop().setForeground(chart.hwnd);
  const heard: InputEvent[] = [];
  const stop = desktop().hearInput((event) => void heard.push(event));
  try {
    person("mousemove", "120", "130");
    person("mousemove", "220", "230");
    person("click", "1");
    person("key", "Escape");
    await until(() => heard.some(({ kind }) => kind === "key"));
    assert.deepEqual(heard.slice(-3), [
      { kind: "move", x: 220, y: 230 },
      { kind: "button" },
      { kind: "key", keycode: 1 },
    ]);
    assert.equal(desktop().lastInputAge()?.ours, false);

    heard.length = 0;
    assert.ok(desktop().pressChord([0x11, 0x41]));
    assert.equal(desktop().lastInputAge()?.ours, true);
    await until(() => heard.length === 2);
  } finally {
    stop?.();
  }
});

test("a key that someone left pressed is let go", async () => {
  await desktop().setForeground(chart.hwnd);
  person("keydown", "Control_L");
  await until(() => isKeyDown(0x11));
  desktop().releaseHeldInput();
  assert.equal(isKeyDown(0x11), false);
  person("keyup", "Control_L");
});

test("a window that hangs is told from one that was closed", async () => {
  chart.hang();
  await until(() => desktop().findWindow(chart.hwnd)?.responding === false);
  taskbar.close();
  await until(() => desktop().findWindow(taskbar.hwnd) === null);
});

function visibleFromTop(): string[] {
  const windows: string[] = [];
  for (let hwnd = desktop().windowBelow(null); hwnd !== "0"; hwnd = desktop().windowBelow(hwnd))
    if (desktop().isVisible(hwnd)) windows.push(hwnd);
  return windows;
}
