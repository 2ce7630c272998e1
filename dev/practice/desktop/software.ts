// The practice softwares that can be opened on the practice's desktop, and the windows that each of them shows.
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RegistryPath } from "../../../src/main/platform/contract.ts";

export interface SoftwareWindow {
  title: string;
  exe: string;
  /** What a browser shows in its address bar. */
  address?: string;
}

export const SOFTWARE = {
  "Open Dental": [{ title: "Open Dental {Admin}", exe: "OpenDental.exe" }],
  Dentrix: [{ title: "Dentrix Chart — Tremblay, Amélie (101)", exe: "Dentrix.exe" }],
  Eaglesoft: [{ title: "Eaglesoft - Tremblay, Amélie [101]", exe: "Eaglesoft.exe" }],
  // Only its address tells what this tab is.
  Medesync: [{ title: "Agenda - Google Chrome", exe: "chrome.exe", address: "secure.medesync.com/agenda" }],
  ClearDent: [{ title: "ClearDent - Microsoft Edge", exe: "msedge.exe", address: "https://app.cleardent.com/" }],
  Tracker: [
    { title: "Tracker(Practice)", exe: "TBN.Tracker.exe" },
    { title: "Schedule - Tracker(Practice)", exe: "TBN.Tracker.exe" },
  ],
  MaxiDent: [
    { title: "MaxiDent - Practice", exe: "VegaWin.exe" },
    { title: "Scheduler", exe: "SchedulerSG.exe" },
  ],
  AbelDent: [{ title: "ABELDent - Practice", exe: "AbelDent.exe" }],
  // Tarnel serves neither of these.
  SoftDent: [{ title: "SoftDent", exe: "SoftDent.exe" }],
  Denticon: [{ title: "Scheduler - Brave", exe: "brave.exe", address: "https://a1.denticon.com/scheduler" }],
} satisfies Record<string, SoftwareWindow[]>;

export type SoftwareName = keyof typeof SOFTWARE;

export const SOFTWARE_NAMES = Object.keys(SOFTWARE) as SoftwareName[];

export const APP_PATHS = "HKLM\\SOFTWARE\\WOW6432Node\\Microsoft\\Windows\\CurrentVersion\\App Paths";

interface Registry {
  setRegistryValue(key: RegistryPath, name: string, data: string): void;
}

/** Leaves what an installer would: a file, though an empty one, and its path in the registry. Answers the path. */
export function installProgram(registry: Registry, folder: string, exe: string): string {
  const path = join(folder, exe);
  mkdirSync(folder, { recursive: true });
  writeFileSync(path, "");
  registry.setRegistryValue(`${APP_PATHS}\\${exe}`, "", `"${path}" /practice`);
  return path;
}
