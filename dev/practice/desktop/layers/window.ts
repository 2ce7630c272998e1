// One window on the practice's desktop.
import type { BrowserWindow as ProgramWindow } from "electron";
import type { ScreenRect, TitledWindow } from "../../../../src/main/platform/contract.ts";
import { nativeHandleString } from "../../../../src/main/platform/ownWindow.ts";

export const topmost = 0x8;
const layered = 0x80000;
const excludedFromCapture = 0x11;

export interface PracticeWindow extends Omit<TitledWindow, "exe"> {
  cloaked: boolean;
  extendedStyle: number;
  affinity: number;
  address?: string;
  /** Set on the program's own windows, which also hear of the foreground from here. */
  own?: ProgramWindow;
}

export interface NewWindow {
  title: string;
  /** The program that shows it, started when it doesn't run yet. */
  exe?: string;
  /** In place of `exe`: a process that runs already, this program's own included. */
  pid?: number;
  className?: string;
  rect?: ScreenRect;
  topmost?: boolean;
  /** What a browser shows in its address bar. */
  address?: string;
}

export type WindowChange = Partial<
  Pick<
    PracticeWindow,
    "title" | "className" | "rect" | "visible" | "minimised" | "responding" | "cloaked" | "affinity" | "extendedStyle"
  >
>;

/** One of the program's own windows, as Windows would see it at any moment. */
export function ownWindow(window: ProgramWindow, rectOf: () => ScreenRect): PracticeWindow {
  // Electron doesn't tell which windows are transparent: ours are those that stay on top from the start.
  let otherStyles = window.isAlwaysOnTop() ? layered : 0;
  return {
    hwnd: nativeHandleString(window),
    pid: process.pid,
    className: "Chrome_WidgetWin_1",
    responding: true,
    cloaked: false,
    own: window,
    get title() {
      return window.getTitle();
    },
    get visible() {
      return window.isVisible() || window.isMinimized();
    },
    get minimised() {
      return window.isMinimized();
    },
    get rect() {
      return rectOf();
    },
    get affinity() {
      return window.isContentProtected() ? excludedFromCapture : 0;
    },
    get extendedStyle() {
      return otherStyles | (window.isAlwaysOnTop() ? topmost : 0);
    },
    set extendedStyle(style) {
      otherStyles = style & ~topmost;
    },
  };
}
