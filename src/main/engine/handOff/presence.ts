import { basename } from "node:path";
import { app } from "electron";
import type { TitledWindow } from "../../platform/contract.ts";
import { desktop } from "../../platform/desktop.ts";
import { isProcessRunning } from "../../platform/processes.ts";
import { isSignedOut, titledWindowOf, titleTest, windowsOf } from "./pmsWindows.ts";

/** The practice software itself, a window that stands in for it in development, or neither. */
export type PmsAvailability = "real" | "mock" | "none";

/** Starts no process and never fails: what can't be seen is not there. */
export function probePMSAvailability(exeNameWithoutExt: string, mockTitlePattern: string): PmsAvailability {
  return isProcessRunning(exeNameWithoutExt) ? "real" : mockAvailability(mockTitlePattern);
}

interface WindowRequirement {
  exeNamesWithoutExt: string[];
  titlePattern: string;
}

/**
 * Whether one of the programs shows a window of that title; one where nobody is signed in doesn't count. A requirement
 * names a second window that must be there too.
 */
export function probeNativeWindowTitled(
  exeNamesWithoutExt: string[],
  titlePattern: string,
  required?: WindowRequirement,
): PmsAvailability {
  const matches = titleTest(titlePattern);
  const isThere = exeNamesWithoutExt
    .map(windowsOf)
    .some((windows) => matches !== null && !isSignedOut(windows) && windows.some(matches));
  if (!isThere) return mockAvailability(titlePattern);
  const isComplete =
    !required?.exeNamesWithoutExt.length || anyProcessWindowTitled(required.exeNamesWithoutExt, required.titlePattern);
  return isComplete ? "real" : "none";
}

export function anyProcessWindowTitled(exeNamesWithoutExt: string[], titlePattern: string): boolean {
  return titledWindowOf(exeNamesWithoutExt, titlePattern) !== undefined;
}

/**
 * Whether one of the programs still shows any titled window. Rejects when windows can't be seen at all: a run is not
 * ended for a window that nobody looked for.
 */
export async function probeNativeWindowPresentStrict(
  exeNamesWithoutExt: string[],
  mockTitlePattern: string,
): Promise<boolean> {
  if (isElectronMockRunning(mockTitlePattern)) return true;
  if (!desktop().available) throw new Error("windows can't be seen here");
  return exeNamesWithoutExt.some((name) => windowsOf(name).length > 0);
}

function mockAvailability(titlePattern: string): PmsAvailability {
  return isElectronMockRunning(titlePattern) ? "mock" : "none";
}

export function isElectronMockRunning(titlePattern: string): boolean {
  return electronMockWindow(titlePattern) !== undefined;
}

/** The development window that stands in for a PMS. An installed program has none. */
export function electronMockWindow(titlePattern: string): TitledWindow | undefined {
  return app.isPackaged ? undefined : titledWindowOf([basename(process.execPath, ".exe")], titlePattern);
}

/** Lets the engine work the development window, which belongs to a program that it would leave alone. */
export function cuaEnvForAvailability(availability: PmsAvailability): Record<string, string> {
  return availability === "mock" ? { CORVANE_CUA_ALLOWED_EXES_EXTRA: basename(process.execPath) } : {};
}
