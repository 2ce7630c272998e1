import type { ScreenRect, WindowHandle } from "../../../platform/contract.ts";
import { desktop } from "../../../platform/desktop.ts";
import { isTopmost } from "../../../platform/foreground.ts";

export interface ZOrderRead {
  /** Whether a taskbar covers part of the window; "unknown" when Windows doesn't tell. */
  taskbar: "above" | "clear" | "unknown";
  taskbarHwnd: WindowHandle | null;
  /** The class of an open shell pop-up above the window: a menu, the Start menu, a flyout of the taskbar. */
  popup: string | null;
}

/** A window of the stack. Only of the shell's own is more known than its class. */
interface ZOrderEntry {
  hwnd: WindowHandle;
  className: string;
  visible: boolean;
  rect: ScreenRect | null;
  /** There, but not drawn. */
  cloaked: boolean;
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
const HWND_TOPMOST: WindowHandle = "-1";

export function zOrderNow(ours: WindowHandle, ourRect: ScreenRect): ZOrderRead {
  return readZOrder(walkDownTo(ours), ours, ourRect);
}

export function taskbarOverWindowNow(ours: WindowHandle, ourRect: ScreenRect): ZOrderRead["taskbar"] {
  return taskbarOverWindow(walkDownTo(ours), ours, ourRect);
}

/** What lies over our window in a stack of windows, the topmost first. */
export function readZOrder(entries: ZOrderEntry[], ours: WindowHandle, ourRect: ScreenRect): ZOrderRead {
  const ourPlace = entries.findIndex(({ hwnd }) => hwnd === ours);
  const above = (ourPlace < 0 ? entries : entries.slice(0, ourPlace)).filter((each) => each.visible && !each.cloaked);
  const taskbar = above.find(({ className, rect }) => TASKBAR_CLASSES.includes(className) && overlaps(rect, ourRect));
  return {
    taskbar: taskbar ? "above" : ourPlace < 0 ? "unknown" : "clear",
    taskbarHwnd: taskbar?.hwnd ?? null,
    popup: above.find(({ className }) => EXPLORER_POPUP_CLASSES.includes(className))?.className ?? null,
  };
}

export function taskbarOverWindow(entries: ZOrderEntry[], ours: WindowHandle, ourRect: ScreenRect) {
  return readZOrder(entries, ours, ourRect).taskbar;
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
  return screen.placeBelow(hwnd, neighbour !== "0" && isTopmost(neighbour) ? neighbour : HWND_TOPMOST);
}

/** This is done every second, so each window is asked only what the answer needs. */
function walkDownTo(ours: WindowHandle): ZOrderEntry[] {
  const screen = desktop();
  const entries: ZOrderEntry[] = [];
  let hwnd = screen.windowBelow(null);
  while (entries.length < MAX_WALK && hwnd !== "0" && hwnd !== ours) {
    const className = screen.className(hwnd);
    const isTaskbar = TASKBAR_CLASSES.includes(className);
    const visible = (isTaskbar || EXPLORER_POPUP_CLASSES.includes(className)) && screen.isVisible(hwnd) === true;
    const rect = visible && isTaskbar ? screen.windowRect(hwnd) : null;
    entries.push({ hwnd, className, visible, rect, cloaked: visible && !isTaskbar && screen.isCloaked(hwnd) });
    hwnd = screen.windowBelow(hwnd);
  }
  if (hwnd === ours) entries.push({ hwnd, className: "", visible: true, rect: null, cloaked: false });
  return entries;
}

function overlaps(a: ScreenRect | null, b: ScreenRect): boolean {
  return a !== null && a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}
