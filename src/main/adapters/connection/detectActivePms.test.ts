import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { PracticeDesktop } from "../../../../dev/practice/desktop/PracticeDesktop.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { probeUnsupportedPmsHints, resetUnsupportedPmsHintMemo } from "../unsupportedPms.ts";
import { detectActivePms } from "./detectActivePms.ts";

vi.mock("electron", () => ({ app: { isPackaged: true } }));

let practice: PracticeDesktop;
beforeEach(() => {
  practice = new PracticeDesktop();
  useDesktop(practice);
  resetUnsupportedPmsHintMemo();
});
afterEach(() => vi.useRealTimers());

it("names what is open and not served, after one look at the browsers", async () => {
  practice.openSoftware("Denticon");
  practice.openWindow({ title: "A shop", exe: "chrome.exe", address: "https://nottab32.com/?from=curvehero.com" });
  for (const exe of ["softdent.exe", "SoftDent.exe"]) practice.startProcess({ exe });
  const candidates = [
    { label: "SoftDent", via: "process" },
    { label: "Denticon", via: "browser-tab" },
  ];
  expect(await detectActivePms()).toEqual({ kind: "none", unsupported: { candidates } });
  expect(practice.scriptsRun()).toBe(1);
});

it("doesn't look at the browsers when a program of its own was found first", async () => {
  for (const name of ["Medesync", "Eaglesoft", "SoftDent"] as const) practice.openSoftware(name);
  expect(await detectActivePms()).toEqual({ kind: "detected", adapterId: "eaglesoft", displayName: "Eaglesoft" });
  expect(practice.scriptsRun()).toBe(0);
});

it("finds the first in the registry's order, with one look at the browsers for all that live there", async () => {
  for (const name of ["AbelDent", "Tracker", "Denticon"] as const) practice.openSoftware(name);
  expect([await detectActivePms(), practice.scriptsRun()]).toMatchObject([{ adapterId: "tracker" }, 1]);
  practice.openSoftware("Medesync");
  expect([await detectActivePms(), practice.scriptsRun()]).toMatchObject([{ adapterId: "medesync-cua" }, 2]);
});

it("remembers the hints for half a minute, also when there were none", async () => {
  vi.useFakeTimers();
  practice.openWindow({ title: "News", exe: "chrome.exe" });
  await Promise.all([probeUnsupportedPmsHints(), probeUnsupportedPmsHints()]);
  expect(practice.scriptsRun()).toBe(1);
  practice.openSoftware("SoftDent");
  vi.advanceTimersByTime(29_999);
  expect(await detectActivePms()).toEqual({ kind: "none" });
  vi.advanceTimersByTime(1);
  expect(await probeUnsupportedPmsHints()).toHaveLength(1);
});
