import type { ScreenRect, WindowHandle } from "../../../platform/contract.ts";
import { desktop } from "../../../platform/desktop.ts";

export interface ZOrderRead {
  /** Whether a taskbar covers part of the window; "unknown" when Windows doesn't tell. */
  taskbar: "above" | "clear" | "unknown";
  taskbarHwnd: WindowHandle | null;
  /** The class of an open shell pop-up above the window: a menu, the Start menu, a flyout of the taskbar. */
  popup: string | null;
}

const TASKBAR_CLASSES = ["Shell_TrayWnd", "Shell_SecondaryTrayWnd"];

/** The shell's pop-ups, from the Start menu of earlier Windows versions to the flyouts of Windows 11. */
const EXPLORER_POPUP_CLASSES = [
  "Windows.UI.Core.CoreWindow",
  "NotifyIconOverflowWindow",
  "TopLevelWindowForOverflowXamlIsland",
  "TaskListThumbnailWnd",
  "XamlExplorerHostIslandWindow",
  "DV2ControlHost",
  "#32768",
];

const MAX_WALK = 600;
const WS_EX_TOPMOST = 0x8;
const HWND_TOPMOST: WindowHandle = "-1";

/** Walks the windows that lie above ours, asking of each only what the answer needs. */
export function zOrderNow(ours: WindowHandle, ourRect: ScreenRect): ZOrderRead {
  const screen = desktop();
  let taskbarHwnd: WindowHandle | null = null;
  let popup: string | null = null;
  let hwnd = screen.windowBelow(null);
  for (let walked = 0; walked < MAX_WALK && hwnd !== "0" && hwnd !== ours; walked += 1) {
    const className = screen.className(hwnd);
    if (TASKBAR_CLASSES.includes(className)) {
      if (screen.isVisible(hwnd) && overlaps(screen.windowRect(hwnd), ourRect)) taskbarHwnd ??= hwnd;
    } else if (EXPLORER_POPUP_CLASSES.includes(className)) {
      if (screen.isVisible(hwnd) && !screen.isCloaked(hwnd)) popup ??= className;
    }
    hwnd = screen.windowBelow(hwnd);
  }
  return { taskbar: taskbarHwnd ? "above" : hwnd === ours ? "clear" : "unknown", taskbarHwnd, popup };
}

export function taskbarOverWindowNow(ours: WindowHandle, ourRect: ScreenRect): ZOrderRead["taskbar"] {
  return zOrderNow(ours, ourRect).taskbar;
}

/** A pop-up that a person has open is never covered. */
export function shouldRaise(read: ZOrderRead): read is ZOrderRead & { taskbarHwnd: WindowHandle } {
  return read.taskbarHwnd !== null && read.popup === null;
}

/** Whether the window lies directly above the target afterwards. */
export function placeJustAbove(hwnd: WindowHandle, target: WindowHandle): boolean {
  const screen = desktop();
  const neighbour = screen.windowAbove(target);
  if (neighbour === hwnd) return true;
  const isTopmost = neighbour !== "0" && ((screen.extendedStyle(neighbour) ?? 0) & WS_EX_TOPMOST) !== 0;
  return screen.placeBelow(hwnd, isTopmost ? neighbour : HWND_TOPMOST);
}

function overlaps(a: ScreenRect | null, b: ScreenRect): boolean {
  return a !== null && a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}
