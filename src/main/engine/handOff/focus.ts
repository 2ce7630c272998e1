import { log } from "../../base/log.ts";
import { chordsOf, sendAccelerator } from "../../platform/accelerator.ts";
import type { TitledWindow, WindowHandle } from "../../platform/contract.ts";
import { desktop } from "../../platform/desktop.ts";
import { forceForeground, foregroundOwner } from "../../platform/foreground.ts";
import { appendJournalIndexRow } from "../../watchtower/journal/journalIndex.ts";
import { lastScreenRun } from "../run/runTrace.ts";
import { noteRunStart } from "./cede.ts";
import { noteFocusTarget } from "./focusTargets.ts";
import { isShellHost, programOf, titleTest, windowsOf } from "./pmsWindows.ts";

export interface FocusResult {
  /** Whether the window is in front now. */
  ok: boolean;
  /** The window, also when it could not be brought forward. */
  hwnd: WindowHandle | null;
  /** The window doesn't answer; it was left alone. */
  hung?: true;
}

const NO_WINDOW: FocusResult = { ok: false, hwnd: null };

/**
 * Brings the PMS window of that title to the front and presses the accelerator in it, such as "%a" for Alt and A. Among
 * several, those of the named program go first: a browser may show the PMS's manual.
 */
export async function focusAndNavigatePMSWindow(
  titlePattern: string,
  accelerator: string | null,
  exeNameWithoutExt = "",
): Promise<FocusResult> {
  const matches = titleTest(titlePattern);
  if (!matches || (accelerator !== null && !chordsOf(accelerator))) return NO_WINDOW;
  const windows = desktop()
    .enumVisibleTitledWindows()
    .filter((each) => each.pid !== process.pid && !isShellHost(each) && matches(each));
  const window = windows.find((each) => programOf(each) === exeNameWithoutExt.toLowerCase()) ?? windows[0];
  if (!window) return NO_WINDOW;
  const focused = await bringForward(window, "title");
  if (focused.ok && accelerator !== null) sendAccelerator(accelerator);
  return focused;
}

interface NativeFocusOptions {
  /** Leaves the window at its size. */
  gentle?: boolean;
  /** Takes no other window of the program when none has the title. */
  requireTitle?: boolean;
}

/** Brings a window of one of the programs to the front, if possible the one of that title. */
export async function resolveNativeFocusWindow(
  exeNamesWithoutExt: string[],
  titlePattern: string | null,
  { gentle = false, requireTitle = false }: NativeFocusOptions = {},
): Promise<FocusResult> {
  const matches = titlePattern === null ? () => false : titleTest(titlePattern);
  if (!matches) return NO_WINDOW;
  const windows = exeNamesWithoutExt.flatMap(windowsOf);
  const window = windows.find(matches) ?? (requireTitle ? undefined : windows[0]);
  if (!window) return NO_WINDOW;
  noteRunStart();
  if (!gentle && window.responding) desktop().showWindow(window.hwnd, "maximise");
  return bringForward(window, "program");
}

export async function focusWindowByHwnd(hwnd: WindowHandle): Promise<FocusResult> {
  const window = /^\d+$/.test(hwnd) ? desktop().findWindow(hwnd) : null;
  return window ? bringForward(window, "handle") : NO_WINDOW;
}

type FocusVerdict =
  | "ok"
  /** Windows can't be asked here. */
  | "unknown"
  | "dead"
  | "hidden"
  | "captionless"
  | "shell-host"
  | "foreign-exe"
  | "degenerate-rect";

/** Whether the engine may be given this window to work in. */
export function validateFocusTarget(hwnd: WindowHandle, exeNamesWithoutExt?: string[]): FocusVerdict {
  if (!desktop().available) return "unknown";
  const window = desktop().findWindow(hwnd);
  if (!window) return "dead";
  if (!window.visible) return "hidden";
  if (window.title.trim() === "") return "captionless";
  if (isShellHost(window)) return "shell-host";
  const allowed = exeNamesWithoutExt?.map((name) => name.toLowerCase());
  if (allowed && !allowed.includes(programOf(window) ?? "")) return "foreign-exe";
  return window.rect && window.rect.width > 1 && window.rect.height > 1 ? "ok" : "degenerate-rect";
}

export interface WindowState {
  exists: boolean;
  visible: boolean;
  responsive: boolean;
  titled: boolean;
}

export function probeWindowState(hwnd: WindowHandle): WindowState {
  const window = desktop().findWindow(hwnd);
  return {
    exists: window !== null,
    visible: window?.visible ?? false,
    responsive: window?.responding ?? false,
    titled: Boolean(window?.title),
  };
}

async function bringForward(window: TitledWindow, chosenBy: "title" | "program" | "handle"): Promise<FocusResult> {
  const { hwnd, responding, minimised } = window;
  const attempt = noteFocusTarget(window);
  if (responding && minimised) desktop().showWindow(hwnd, "restore");
  const climb = responding ? await forceForeground(hwnd) : { ok: false, method: null };
  const result = climb.ok ? "front" : responding ? "refused" : "hung";
  log("refocus", `attempt=${attempt} by=${chosenBy} method=${climb.method ?? "-"} result=${result}`);
  appendJournalIndexRow({
    kind: "refocus",
    ts: new Date().toISOString(),
    runId: lastScreenRun(),
    attempt,
    method: climb.method,
    result,
    why: chosenBy,
    fgExe: foregroundOwner()?.exe ?? null,
    inputAgeMs: desktop().lastInputAge()?.ms ?? null,
  });
  return { ok: climb.ok, hwnd, ...(!responding && { hung: true }) };
}
