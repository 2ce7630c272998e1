import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { PracticeDesktop } from "../../../dev/practice/desktop/PracticeDesktop.ts";
import { chordsOf, sendAccelerator } from "./accelerator.ts";
import { nativeWindowAvailable, useDesktop } from "./desktop.ts";
import { forceForeground } from "./foreground.ts";
import { isProcessRunning } from "./processes.ts";
import type { Koffi } from "./win32/koffi.ts";
import { magnificationCalls } from "./win32/screen/magnification.ts";

let practice: PracticeDesktop;
beforeEach(() => {
  practice = new PracticeDesktop();
  useDesktop(practice);
});
afterEach(() => useDesktop(null));

describe("bringing a window to the front", () => {
  test.each([
    ["open", {}, { ok: true, method: "plain" }],
    ["needsAltTap", {}, { ok: true, method: "unlock-alt" }],
    ["needsAltTap", { noKeys: true }, { ok: true, method: "attach-input" }],
    ["needsAttachedInput", {}, { ok: true, method: "attach-input" }],
    ["closed", {}, { ok: false, method: "attach-input" }],
  ] as const)("a foreground that is %s, with %o, gives %o", async (guard, options, climb) => {
    const window = practice.openWindow({ title: "Open Dental" });
    practice.guardForeground(guard);
    expect(await forceForeground(window, undefined, options)).toEqual(climb);
    expect(practice.getForegroundWindow()).toBe(climb.ok ? window : "0");
  });

  test("stops before the rung that the caller no longer wants", async () => {
    const window = practice.openWindow({ title: "Open Dental" });
    practice.guardForeground("closed");
    const wishes = [true, false];
    expect(await forceForeground(window, () => wishes.shift() ?? true)).toEqual({ ok: false, method: "plain" });
    expect(practice.chordsPressed()).toEqual([]);
  });
});

test.each([
  ["%f", [[0x12, 0x46]]],
  ["^{F4}~", [[0x11, 0x73], [0x0d]]],
  ["^+{TAB}a1", [[0x11, 0x10, 0x09], [0x41], [0x31]]],
  ["", null],
  ["^", null],
  ["{NOKEY}", null],
  ["{F4", null],
  ["a;b", null],
])("the accelerator %j", (accelerator, chords) => {
  expect(chordsOf(accelerator)).toEqual(chords);
  expect(sendAccelerator(accelerator)).toBe(chords !== null);
});

test("a process is found by its name", () => {
  practice.startProcess({ exe: "OpenDental.exe" });
  expect(isProcessRunning("opendental")).toBe(true);
  expect(isProcessRunning("Dental")).toBe(false);
});

test("Windows is asked for its pointer as its library has it: 0 hides, 1 shows", () => {
  const asked: unknown[] = [];
  const func = (declared: string) => (shown?: number) => asked.push(shown ?? declared.match(/Mag\w+/)?.[0]);
  const calls = magnificationCalls({ load: () => ({ func }) } as unknown as Koffi);
  expect([calls.startMagnification(), calls.showSystemCursor(false), calls.showSystemCursor(true)]).not.toContain(
    false,
  );
  calls.stopMagnification();
  expect(asked).toEqual(["MagInitialize", 0, 1, "MagUninitialize"]);
});

test("nobody shows a desktop: there is none", () => {
  useDesktop(null);
  expect(nativeWindowAvailable()).toBe(false);
  expect(isProcessRunning("OpenDental")).toBe(false);
});
