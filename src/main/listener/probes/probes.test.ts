import { expect, test, vi } from "vitest";
import { PracticeDesktop } from "../../../../dev/practice/desktop/PracticeDesktop.ts";
import { adapterRegistry } from "../../adapters/registry.ts";
import type { RegistryData } from "../../platform/contract.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { emptyDesktop } from "../../platform/emptyDesktop.ts";
import { MIC_CONSENT_KEY, probeMicConsent } from "./micConsent.ts";
import { probePmsPatientOpen } from "./patientOpen.ts";
import { readTodaySchedule, type ScheduleRow, scheduleContext } from "./schedule.ts";

const now = new Date(2027, 2, 8, 12).getTime();

test("the consent store names the other programs that hold the microphone now", () => {
  const since = (minutes: number, LastUsedTimeStop: RegistryData = 0n) => ({
    LastUsedTimeStart: BigInt(now - minutes * 60_000 + 11_644_473_600_000) * 10_000n,
    LastUsedTimeStop,
  });
  const store: Record<string, Record<string, RegistryData>> = {
    "": { Value: "DENY" },
    "\\Voice.Recorder_8abcdef3d8bbx": since(1),
    "\\NonPackaged": {},
    "\\NonPackaged\\C:#A#Call.exe": since(2),
    "\\NonPackaged\\C:#B#Call.exe": since(-2),
    "\\NonPackaged\\C:#A#Done.exe": since(2, 5n),
    "\\NonPackaged\\C:#A#Garbled.exe": since(2, "soon"),
    "\\NonPackaged\\C:#A#Crashed.exe": since(13 * 60),
    "\\NonPackaged\\C:#A#Never.exe": {},
    "\\NonPackaged\\C:#Older version#TARNEL.exe": since(2),
  };
  const inStore = (key: string) => key.slice(MIC_CONSENT_KEY.length);
  useDesktop({
    ...emptyDesktop,
    available: true,
    registryValue: (key, name) => store[inStore(key)]?.[name] ?? null,
    registryKeys: (key) =>
      Object.keys(store).flatMap((path) => {
        const [, parent, name = []] = /^(.*)\\(.+)$/.exec(path) ?? [];
        return parent === inStore(key) ? name : [];
      }),
  });
  expect(probeMicConsent({ ownExePaths: ["C:\\Corvane\\Tarnel.exe"], nowMs: now })).toEqual({
    accessDenied: true,
    busyElsewhere: true,
    apps: ["Voice.Recorder", "Call.exe"],
  });
  useDesktop(emptyDesktop);
  expect(probeMicConsent()).toBeNull();
});

test.for([
  ["open-dental", "Open Dental - Roe, Alex - 1234", { exe: "OpenDental.exe" }, true],
  ["open-dental-cua", "Open Dental - Roe, Alex - 1234", { pid: 99 }, true],
  ["open-dental", "Open Dental - Roe-Park, Marie-Ève - 1234", { exe: "OpenDental.exe" }, true],
  ["open-dental", "Letters - Roe, Alex - 1234", { pid: 99 }, false],
  ["open-dental", "Open Dental - Roe, Alex - 1234", { exe: "browser.exe" }, false],
  ["open-dental", "Open Dental {Admin}", { exe: "OpenDental.exe" }, false],
  ["dentrix-cua", "Open Dental - Roe, Alex - 1234", { exe: "OpenDental.exe" }, null],
] as const)("for %s, '%s' of %j shows a patient: %s", ([adapterId, title, owner, open]) => {
  const desktop = new PracticeDesktop();
  useDesktop(desktop);
  desktop.openWindow({ title, ...owner });
  expect(probePmsPatientOpen(adapterId)).toBe(open);
});

test("a title that almost names a patient is judged at once", () => {
  const desktop = new PracticeDesktop();
  useDesktop(desktop);
  desktop.openWindow({ title: `Open Dental -${"\u00a0".repeat(120)},${"\u00a0".repeat(370)}x`, pid: 99 });
  const before = process.threadCpuUsage();
  expect(probePmsPatientOpen("open-dental")).toBe(false);
  expect(process.threadCpuUsage(before).user).toBeLessThan(1_000_000);
});

const at = (minutes: number) => new Date(now + minutes * 60_000).toISOString();

test.for<[string, ScheduleRow[] | null, boolean | null]>([
  ["starts in 29 minutes", [{ startsAt: at(29) }], true],
  ["starts in 31 minutes", [{ startsAt: at(31) }], false],
  ["ended 9 minutes ago", [{ startsAt: at(-30), endsAt: at(-9) }], true],
  ["ended 11 minutes ago", [{ startsAt: at(-30), endsAt: at(-11) }], false],
  ["ends before it starts", [{ startsAt: at(-65), endsAt: at(-90) }], true],
  ["is cancelled", [{ startsAt: at(0), status: "Cancelled" }], false],
  ["was yesterday", [{ startsAt: at(-24 * 60) }], null],
  ["isn't there", [], false],
  ["isn't known", null, null],
])("a visit that %s", ([, rows, due]) => {
  expect(scheduleContext(rows, now).scheduledAppointmentNow).toBe(due);
});

test("only the database's empty day means that nobody is due", async () => {
  vi.spyOn(adapterRegistry.get("open-dental"), "listAppointmentsToday").mockResolvedValue([]);
  const days = await Promise.all(["open-dental", "open-dental-cua", undefined].map(readTodaySchedule));
  expect(days).toEqual([[], null, null]);
});
