import type { Desktop, ScreenRect, TitledWindow, WindowHandle } from "../../contract.ts";
import { type Koffi, textOf, toHandle } from "../koffi.ts";

type WindowCalls = Pick<
  Desktop,
  | "enumVisibleTitledWindows"
  | "findWindow"
  | "getForegroundWindow"
  | "showWindow"
  | "windowBelow"
  | "windowAbove"
  | "placeBelow"
  | "className"
  | "isVisible"
  | "isCloaked"
  | "windowRect"
  | "extendedStyle"
  | "setExtendedStyle"
  | "displayAffinity"
  | "disableTransitions"
>;

const nextInOrder = 2;
const previousInOrder = 3;
const extendedStyleIndex = -20;
const withoutMoveSizeActivationOrOwned = 0x0001 | 0x0002 | 0x0010 | 0x0200;
const transitionsForcedOff = 3;
const cloaked = 14;
const showCommands = { maximise: 3, restore: 9 };

export function windowCalls(koffi: Koffi, exeOf: (pid: number) => string | null): WindowCalls {
  const user32 = koffi.load("user32.dll");
  const dwmapi = koffi.load("dwmapi.dll");
  const rectangle = koffi.struct("RECT", { left: "int32", top: "int32", right: "int32", bottom: "int32" });
  const enumWindowsProc = koffi.proto("int32 __stdcall EnumWindowsProc(intptr hwnd, intptr context)");

  const EnumWindows = user32.func("EnumWindows", "BOOL", [koffi.pointer(enumWindowsProc), "intptr"]);
  const IsWindow = user32.func("BOOL IsWindow(intptr hwnd)");
  const IsWindowVisible = user32.func("BOOL IsWindowVisible(intptr hwnd)");
  const IsIconic = user32.func("BOOL IsIconic(intptr hwnd)");
  const IsHungAppWindow = user32.func("BOOL IsHungAppWindow(intptr hwnd)");
  const GetWindowTextW = user32.func("int GetWindowTextW(intptr hwnd, void *text, int units)");
  const GetClassNameW = user32.func("int GetClassNameW(intptr hwnd, void *text, int units)");
  const GetWindowRect = user32.func("GetWindowRect", "BOOL", ["intptr", koffi.out(koffi.pointer(rectangle))]);
  const GetWindowThreadProcessId = user32.func("uint32 GetWindowThreadProcessId(intptr hwnd, _Out_ uint32 *pid)");
  const GetForegroundWindow = user32.func("intptr GetForegroundWindow()");
  const ShowWindowAsync = user32.func("BOOL ShowWindowAsync(intptr hwnd, int command)");
  const GetTopWindow = user32.func("intptr GetTopWindow(intptr hwnd)");
  const GetWindow = user32.func("intptr GetWindow(intptr hwnd, uint32 relation)");
  const SetWindowPos = user32.func(
    "BOOL SetWindowPos(intptr hwnd, intptr after, int x, int y, int width, int height, uint32 flags)",
  );
  const GetWindowLongPtrW = user32.func("intptr GetWindowLongPtrW(intptr hwnd, int index)");
  const SetWindowLongPtrW = user32.func("intptr SetWindowLongPtrW(intptr hwnd, int index, intptr value)");
  const GetWindowDisplayAffinity = user32.func("BOOL GetWindowDisplayAffinity(intptr hwnd, _Out_ uint32 *affinity)");
  const DwmGetWindowAttribute = dwmapi.func(
    "int DwmGetWindowAttribute(intptr hwnd, uint32 attribute, _Out_ uint32 *value, uint32 size)",
  );
  const DwmSetWindowAttribute = dwmapi.func(
    "int DwmSetWindowAttribute(intptr hwnd, uint32 attribute, uint32 *value, uint32 size)",
  );

  const text = Buffer.alloc(1024);
  const titleOf = (window: bigint) => textOf(text, GetWindowTextW(window, text, text.length / 2));
  const classOf = (window: bigint) => textOf(text, GetClassNameW(window, text, text.length / 2));

  function pidOf(window: bigint): number {
    const pid: [number] = [0];
    GetWindowThreadProcessId(window, pid);
    return pid[0];
  }

  function rectOf(window: bigint): ScreenRect | null {
    const edges = { left: 0, top: 0, right: 0, bottom: 0 };
    if (!GetWindowRect(window, edges)) return null;
    return { x: edges.left, y: edges.top, width: edges.right - edges.left, height: edges.bottom - edges.top };
  }

  function describe(window: bigint): TitledWindow {
    const pid = pidOf(window);
    return {
      hwnd: String(window),
      title: titleOf(window),
      pid,
      exe: exeOf(pid),
      className: classOf(window),
      visible: IsWindowVisible(window) !== 0,
      minimised: IsIconic(window) !== 0,
      responding: IsHungAppWindow(window) === 0,
      rect: rectOf(window),
    };
  }

  return {
    enumVisibleTitledWindows() {
      const found: TitledWindow[] = [];
      EnumWindows((handle: number | bigint) => {
        const window = BigInt(handle);
        if (IsWindowVisible(window) && titleOf(window) !== "") found.push(describe(window));
        return 1;
      }, 0);
      return found;
    },
    findWindow(hwnd) {
      const window = toHandle(hwnd);
      return IsWindow(window) ? describe(window) : null;
    },

    getForegroundWindow: () => String(GetForegroundWindow()),
    showWindow: (hwnd, how) => void ShowWindowAsync(toHandle(hwnd), showCommands[how]),

    windowBelow: (hwnd: WindowHandle | null) =>
      String(hwnd === null ? GetTopWindow(0) : GetWindow(toHandle(hwnd), nextInOrder)),
    windowAbove: (hwnd) => String(GetWindow(toHandle(hwnd), previousInOrder)),
    placeBelow: (hwnd, after) =>
      SetWindowPos(toHandle(hwnd), toHandle(after), 0, 0, 0, 0, withoutMoveSizeActivationOrOwned) !== 0,
    className: (hwnd) => classOf(toHandle(hwnd)),
    isVisible: (hwnd) => IsWindowVisible(toHandle(hwnd)) !== 0,
    isCloaked(hwnd) {
      const value: [number] = [0];
      return DwmGetWindowAttribute(toHandle(hwnd), cloaked, value, 4) === 0 && value[0] !== 0;
    },
    windowRect: (hwnd) => rectOf(toHandle(hwnd)),
    extendedStyle: (hwnd) =>
      IsWindow(toHandle(hwnd)) ? Number(GetWindowLongPtrW(toHandle(hwnd), extendedStyleIndex)) : null,
    setExtendedStyle(hwnd, style) {
      SetWindowLongPtrW(toHandle(hwnd), extendedStyleIndex, style);
      return Number(GetWindowLongPtrW(toHandle(hwnd), extendedStyleIndex)) === style;
    },
    displayAffinity(hwnd) {
      const affinity: [number] = [0];
      return GetWindowDisplayAffinity(toHandle(hwnd), affinity) ? affinity[0] : null;
    },
    disableTransitions: (hwnd) => void DwmSetWindowAttribute(toHandle(hwnd), transitionsForcedOff, [1], 4),
  };
}
