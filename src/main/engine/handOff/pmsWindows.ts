import type { TitledWindow } from "../../platform/contract.ts";
import { desktop } from "../../platform/desktop.ts";

/** Windows of these belong to Windows itself, whatever their titles say: a folder named after the PMS is not the PMS. */
const SHELL_HOSTS = [
  "explorer",
  "applicationframehost",
  "shellexperiencehost",
  "startmenuexperiencehost",
  "searchhost",
  "searchapp",
  "textinputhost",
  "lockapp",
];

/** A window shown while nobody is signed in to the PMS. */
const SIGNED_OUT_TITLE = "Logon";

/**
 * How window titles are tested, without regard to case. Null for a pattern that can't be used: one that is no regular
 * expression, or holds an apostrophe.
 */
export function titleTest(pattern: string): ((window: { title: string }) => boolean) | null {
  if (pattern.includes("'")) return null;
  try {
    const title = new RegExp(pattern, "i");
    return (window) => title.test(window.title);
  } catch {
    return null;
  }
}

/** The visible titled windows of a program, named as its file without ".exe". */
export function windowsOf(exeNameWithoutExt: string): TitledWindow[] {
  const name = exeNameWithoutExt.toLowerCase();
  return desktop()
    .enumVisibleTitledWindows()
    .filter((window) => programOf(window) === name);
}

/** The first window of one of the programs that has that title. */
export function titledWindowOf(exeNamesWithoutExt: string[], titlePattern: string): TitledWindow | undefined {
  const matches = titleTest(titlePattern);
  return matches ? exeNamesWithoutExt.flatMap(windowsOf).find(matches) : undefined;
}

/** The executable's name in lower case, without ".exe". */
export function programOf({ exe }: { exe: string | null }): string | null {
  return exe?.toLowerCase().replace(/\.exe$/, "") ?? null;
}

export function isShellHost(window: TitledWindow): boolean {
  return SHELL_HOSTS.includes(programOf(window) ?? "");
}

export function isSignedOut(windows: TitledWindow[]): boolean {
  return windows.some((window) => window.title.trim() === SIGNED_OUT_TITLE);
}
