import type { BrowserWindow as ProgramWindow } from "electron";
import type { ScreenRect, TitledWindow, WindowHandle } from "../../../../src/main/platform/contract.ts";
import { PracticeProcesses } from "./PracticeProcesses.ts";
import { type NewWindow, ownWindow, type PracticeWindow, topmost, type WindowChange } from "./window.ts";

/** The windows that the processes show: how they lie on each other, and which one has the keyboard. */
export class PracticeWindows extends PracticeProcesses {
  /** Topmost first. */
  #windows: PracticeWindow[] = [];
  #nextHandle = 0x10010;
  #foreground: WindowHandle = "0";

  // What a test does.

  openWindow(window: NewWindow): WindowHandle {
    const { title, exe = "notepad.exe", pid, className = "Window", rect, topmost: onTop, address } = window;
    const hwnd = String(this.#nextHandle);
    this.#nextHandle += 2;
    const owner = pid ?? this.processes().find((running) => running.exe === exe)?.pid ?? this.startProcess({ exe });
    this.#insertOnTop({
      hwnd,
      title,
      pid: owner,
      className,
      rect: rect ?? { x: 0, y: 0, width: 1280, height: 800 },
      visible: true,
      minimised: false,
      responding: true,
      cloaked: false,
      extendedStyle: onTop ? topmost : 0,
      affinity: 0,
      address,
    });
    return hwnd;
  }

  /** Shows one of the program's own windows among the others, as Windows does. */
  adopt(window: ProgramWindow, rectOf: () => ScreenRect): void {
    this.listThisProgram();
    const seen = ownWindow(window, rectOf);
    this.#insertOnTop(seen);
    const raise = () => {
      this.#windows = this.#windows.filter((each) => each !== seen);
      this.#insertOnTop(seen);
    };
    window.on("show", raise);
    window.on("always-on-top-changed", raise);
    window.on("focus", () => this.bringForward(seen));
    window.on("blur", () => this.#leaveForeground(seen));
    window.on("closed", () => this.closeWindow(seen.hwnd));
  }

  changeWindow(hwnd: WindowHandle, change: WindowChange): void {
    Object.assign(this.mustFind(hwnd), change);
  }

  closeWindow(hwnd: WindowHandle): void {
    this.#windows = this.#windows.filter((window) => window.hwnd !== hwnd);
    if (this.#foreground === hwnd) this.#foreground = "0";
  }

  override endProcess(pid: number): void {
    super.endProcess(pid);
    for (const window of this.#windows.filter((each) => each.pid === pid)) this.closeWindow(window.hwnd);
  }

  // What the program asks.

  enumVisibleTitledWindows(): TitledWindow[] {
    return this.#windows.filter((window) => window.visible && window.title !== "").map((window) => this.#seen(window));
  }

  findWindow(hwnd: WindowHandle): TitledWindow | null {
    const window = this.find(hwnd);
    return window ? this.#seen(window) : null;
  }

  getForegroundWindow(): WindowHandle {
    return this.#foreground;
  }

  showWindow(hwnd: WindowHandle): void {
    const window = this.find(hwnd);
    if (!window || window.own) return;
    window.visible = true;
    window.minimised = false;
    this.bringForward(window);
  }

  windowBelow(hwnd: WindowHandle | null): WindowHandle {
    const at = hwnd === null ? 0 : this.#placeOf(hwnd) + 1;
    return this.#windows[at]?.hwnd ?? "0";
  }

  windowAbove(hwnd: WindowHandle): WindowHandle {
    return this.#windows[this.#placeOf(hwnd) - 1]?.hwnd ?? "0";
  }

  placeBelow(hwnd: WindowHandle, after: WindowHandle): boolean {
    const window = this.find(hwnd);
    const above = this.find(after);
    if (!window || (!above && after !== "-1")) return false;
    this.#windows = this.#windows.filter((each) => each !== window);
    if (after === "-1" || (above && above.extendedStyle & topmost)) window.extendedStyle |= topmost;
    this.#windows.splice(above ? this.#placeOf(after) + 1 : 0, 0, window);
    return true;
  }

  className(hwnd: WindowHandle): string {
    return this.find(hwnd)?.className ?? "";
  }

  isVisible(hwnd: WindowHandle): boolean | null {
    return this.find(hwnd)?.visible ?? false;
  }

  isCloaked(hwnd: WindowHandle): boolean {
    return this.find(hwnd)?.cloaked ?? false;
  }

  windowRect(hwnd: WindowHandle): ScreenRect | null {
    return this.find(hwnd)?.rect ?? null;
  }

  extendedStyle(hwnd: WindowHandle): number | null {
    return this.find(hwnd)?.extendedStyle ?? null;
  }

  setExtendedStyle(hwnd: WindowHandle, style: number): boolean {
    const window = this.find(hwnd);
    if (window) window.extendedStyle = style;
    return window !== undefined;
  }

  displayAffinity(hwnd: WindowHandle): number | null {
    return this.find(hwnd)?.affinity ?? null;
  }

  disableTransitions(): void {}

  /** Topmost first. */
  protected get windows(): readonly PracticeWindow[] {
    return this.#windows;
  }

  protected find(hwnd: WindowHandle): PracticeWindow | undefined {
    return this.#windows.find((window) => window.hwnd === hwnd);
  }

  protected mustFind(hwnd: WindowHandle): PracticeWindow {
    const window = this.find(hwnd);
    if (!window) throw new Error(`The practice's desktop has no window ${hwnd}`);
    return window;
  }

  protected bringForward(window: PracticeWindow): void {
    const before = this.find(this.#foreground);
    if (before !== window) before?.own?.blur();
    this.#foreground = window.hwnd;
    this.#windows = this.#windows.filter((each) => each !== window);
    this.#insertOnTop(window);
    window.own?.focus();
  }

  /** The next program's window gets the keyboard. */
  #leaveForeground(window: PracticeWindow): void {
    if (this.#foreground !== window.hwnd) return;
    const next = this.#windows.find(({ visible, minimised, own }) => visible && !minimised && !own);
    this.#foreground = next?.hwnd ?? "0";
  }

  /** On top of its own band: windows that always stay on top lie above all others. */
  #insertOnTop(window: PracticeWindow): void {
    const under =
      window.extendedStyle & topmost ? 0 : this.#windows.findIndex((each) => !(each.extendedStyle & topmost));
    this.#windows.splice(under === -1 ? this.#windows.length : under, 0, window);
  }

  #placeOf(hwnd: WindowHandle): number {
    const place = this.#windows.findIndex((window) => window.hwnd === hwnd);
    return place === -1 ? Number.POSITIVE_INFINITY : place;
  }

  #seen({ cloaked, extendedStyle, affinity, address, own, ...window }: PracticeWindow): TitledWindow {
    const exe = this.processExeName(window.pid)?.toLowerCase() ?? null;
    return { ...window, exe };
  }
}
