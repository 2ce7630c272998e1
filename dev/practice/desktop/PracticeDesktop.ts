import type { ChildProcess } from "node:child_process";
import { basename } from "node:path";
import type { BrowserWindow as ProgramWindow } from "electron";
import type {
  Desktop,
  InputEvent,
  PowerShellRun,
  RegistryData,
  RegistryPath,
  RunningProcess,
  ScreenRect,
  SignatureReport,
  TitledWindow,
  WindowHandle,
} from "../../../src/main/platform/contract.ts";
import { credentialsInMemory } from "../../../src/main/platform/emptyDesktop.ts";
import { hearGlobalInput } from "../../../src/main/platform/inputHook.ts";
import { nativeHandleString } from "../../../src/main/platform/ownWindow.ts";
import type { Face, OtherPrograms } from "../../electron/desk/otherPrograms.ts";
import { faceOf, isPms, placeOnSchedule } from "./faces.ts";
import { type MicrophoneLevel, PracticeMicrophone } from "./PracticeMicrophone.ts";
import { signatureOf } from "./signatures.ts";
import { SOFTWARE, SOFTWARE_NAMES, type SoftwareName, type SoftwareWindow } from "./software.ts";

const topmost = 0x8;
const layered = 0x80000;
const excludedFromCapture = 0x11;

interface PracticeWindow extends Omit<TitledWindow, "exe"> {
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

type WindowChange = Partial<
  Pick<
    PracticeWindow,
    "title" | "className" | "rect" | "visible" | "minimised" | "responding" | "cloaked" | "affinity" | "extendedStyle"
  >
>;

interface PracticeProcess extends RunningProcess {
  path?: string;
  /** Nothing but its own will ends it. */
  unkillable?: boolean;
  /** Set on one that really runs. */
  child?: ChildProcess;
}

/** How a program's start goes: its windows come after this time, or Windows refuses it in these words. */
export type ProgramStart = { windowsAfterMs: number } | { refused: string };

/** What a program must do to get the foreground; each step includes the ones before it. */
export type ForegroundGuard = "open" | "needsAltTap" | "needsAttachedInput" | "closed";

type Magnification = "works" | "is missing" | "refuses";

/**
 * A desktop in memory. The program asks it what it would ask of Windows; a test, or whoever tries the program out,
 * opens windows, starts processes and acts as the person at the workstation. Everything a test calls takes and answers
 * plain data, so that it works from another process as well.
 */
export class PracticeDesktop implements Desktop, OtherPrograms {
  readonly available = true;
  readonly credentials = credentialsInMemory();

  /** Topmost first. */
  #windows: PracticeWindow[] = [];
  #processes: PracticeProcess[] = [];
  #nextHandle = 0x10010;
  /** Above every real process id, so that nothing here is taken for a real process. */
  #nextPid = 10_000_000;
  #foreground: WindowHandle = "0";
  #guard: ForegroundGuard = "open";
  #altTapped = false;
  #lastInput = { at: Date.now() - 3_600_000, ours: false };
  #chords: { hwnd: WindowHandle; keys: number[] }[] = [];
  #listeners = new Set<(event: InputEvent) => void>();
  #scriptAnswers: { part: string; output: string }[] = [];
  #scriptsRun = 0;
  #registry: { key: string; name: string; data: RegistryData }[] = [];
  #programStart: ProgramStart = { windowsAfterMs: 2000 };
  #microphone = new PracticeMicrophone((key, name, data) => this.setRegistryValue(key, name, data));
  #magnification: Magnification = "works";
  #systemCursorShown = true;
  /** The patient whose chart lies over the schedule. */
  #chart: number | null = null;

  // What a test does.

  openWindow(window: NewWindow): WindowHandle {
    const { title, exe = "notepad.exe", pid, className = "Window", rect, topmost: onTop, address } = window;
    const hwnd = String(this.#nextHandle);
    this.#nextHandle += 2;
    const owner = pid ?? this.#processes.find((running) => running.exe === exe)?.pid ?? this.startProcess({ exe });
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

  openSoftware(name: SoftwareName): void {
    const rect = { x: 0, y: 0, width: 1920, height: 1040 };
    if (!this.software()[name]) for (const window of SOFTWARE[name]) this.openWindow({ ...window, rect });
  }

  closeSoftware(name: SoftwareName): void {
    for (const { pid, exe } of this.#processes) if (isPartOf(name, exe)) this.endProcess(pid);
  }

  /** Which of them show a window. */
  software(): Record<string, boolean> {
    const shown = this.#windows.map(({ pid }) => this.processExeName(pid));
    return Object.fromEntries(SOFTWARE_NAMES.map((name) => [name, shown.some((exe) => isPartOf(name, exe))]));
  }

  letProgramsStart(how: ProgramStart): void {
    this.#programStart = how;
  }

  setRegistryValue(key: RegistryPath, name: string, data: RegistryData): void {
    this.#registry.unshift({ key, name, data });
  }

  /** Shows one of the program's own windows among the others, as Windows does. */
  adopt(window: ProgramWindow, rectOf: () => ScreenRect): void {
    const hwnd = nativeHandleString(window);
    if (!this.#processes.some(({ pid }) => pid === process.pid))
      this.#processes.push({ pid: process.pid, parentPid: 4, exe: basename(process.execPath) });
    // Electron doesn't tell which windows are transparent: ours are those that stay on top from the start.
    let otherStyles = window.isAlwaysOnTop() ? layered : 0;
    const seen: PracticeWindow = {
      hwnd,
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
    this.#insertOnTop(seen);
    const raise = () => {
      this.#windows = this.#windows.filter((each) => each !== seen);
      this.#insertOnTop(seen);
    };
    window.on("show", raise);
    window.on("always-on-top-changed", raise);
    window.on("focus", () => this.#bringForward(seen));
    window.on("blur", () => this.#leaveForeground(seen));
    window.on("closed", () => this.closeWindow(hwnd));
  }

  changeWindow(hwnd: WindowHandle, change: WindowChange): void {
    Object.assign(this.#mustFind(hwnd), change);
  }

  closeWindow(hwnd: WindowHandle): void {
    this.#windows = this.#windows.filter((window) => window.hwnd !== hwnd);
    if (this.#foreground === hwnd) this.#foreground = "0";
  }

  /** Lists one of the program's real children among the others, for as long as it runs. */
  adoptChild(child: ChildProcess): void {
    const { pid, spawnfile: path } = child;
    if (pid === undefined) return;
    this.#processes.push({ pid, parentPid: process.pid, exe: basename(path), path, child });
    child.once("exit", () => this.endProcess(pid));
  }

  startProcess({
    parentPid = 4,
    ...process
  }: Omit<PracticeProcess, "pid" | "parentPid"> & { parentPid?: number }): number {
    const pid = this.#nextPid;
    this.#nextPid += 1;
    this.#processes.push({ pid, parentPid, ...process });
    return pid;
  }

  endProcess(pid: number): void {
    this.#processes = this.#processes.filter((running) => running.pid !== pid);
    for (const window of this.#windows.filter((each) => each.pid === pid)) this.closeWindow(window.hwnd);
  }

  /** The person brings a window forward; no guard holds them back. */
  personFocuses(hwnd: WindowHandle): void {
    this.#bringForward(this.#mustFind(hwnd));
    this.personActs({ kind: "button" });
  }

  personActs(event: InputEvent): void {
    this.#lastInput = { at: Date.now(), ours: false };
    for (const listener of this.#listeners) listener(event);
  }

  /** Nobody has touched keyboard or mouse for this long. */
  personIdleFor(ms: number): void {
    this.#lastInput = { at: Date.now() - ms, ours: false };
  }

  guardForeground(guard: ForegroundGuard): void {
    this.#guard = guard;
  }

  /** The chords that the program pressed, with the window that was in front. */
  chordsPressed(): { hwnd: WindowHandle; keys: number[] }[] {
    return this.#chords;
  }

  /** What PowerShell prints for a script that contains this text. */
  answerScript(part: string, output: string): void {
    this.#scriptAnswers.unshift({ part, output });
  }

  /** How often PowerShell was started. */
  scriptsRun(): number {
    return this.#scriptsRun;
  }

  /** Open Dental shows this patient, such as "Roe, Alex - 1234", or none. */
  showPatient(patient: string | null): void {
    const window = this.#windows.find(({ title }) => title.startsWith("Open Dental"));
    if (!window) throw new Error("The practice's desktop has no window of Open Dental");
    window.title = patient ? `Open Dental {Admin} - ${patient}` : "Open Dental {Admin}";
  }

  /** Another program takes the microphone, or lets go of it. */
  holdMicrophone(exe: string, held = true): void {
    this.#microphone.hold(exe, held);
  }

  /** As the switch in Windows' privacy settings does. */
  denyMicrophone(denied = true): void {
    this.#microphone.deny(denied);
  }

  changeMicrophone(change: Partial<MicrophoneLevel>): void {
    this.#microphone.change(change);
  }

  /** The watcher of the microphone's level dies in the middle of a line. */
  endMicWatcher(): void {
    this.#microphone.tellWatcher("die");
  }

  magnificationIs(how: Magnification): void {
    this.#magnification = how;
  }

  // What the desk shows, and the engine does.

  systemCursorShown(): boolean {
    return this.#systemCursorShown;
  }

  faces(): Face[] {
    return this.#onScreen()
      .map(({ title, rect }) => ({ rect, svg: faceOf(title, rect, this.#chart) }))
      .reverse();
  }

  placeInPms(patient: number | null): { x: number; y: number } | null {
    const pms = this.#onScreen().find(({ title }) => isPms(title));
    return pms ? placeOnSchedule(pms.rect, patient) : null;
  }

  showChart(patient: number | null): void {
    this.#chart = patient;
  }

  // What the program asks.

  enumVisibleTitledWindows(): TitledWindow[] {
    return this.#windows.filter((window) => window.visible && window.title !== "").map((window) => this.#seen(window));
  }

  findWindow(hwnd: WindowHandle): TitledWindow | null {
    const window = this.#find(hwnd);
    return window ? this.#seen(window) : null;
  }

  getForegroundWindow(): WindowHandle {
    return this.#foreground;
  }

  setForeground(hwnd: WindowHandle): Promise<boolean> {
    return this.#takeForeground(hwnd, this.#guard === "open" || (this.#guard === "needsAltTap" && this.#altTapped));
  }

  setForegroundAttached(hwnd: WindowHandle): Promise<boolean> {
    return this.#takeForeground(hwnd, this.#guard !== "closed");
  }

  showWindow(hwnd: WindowHandle): void {
    const window = this.#find(hwnd);
    if (!window || window.own) return;
    window.visible = true;
    window.minimised = false;
    this.#bringForward(window);
  }

  windowBelow(hwnd: WindowHandle | null): WindowHandle {
    const at = hwnd === null ? 0 : this.#placeOf(hwnd) + 1;
    return this.#windows[at]?.hwnd ?? "0";
  }

  windowAbove(hwnd: WindowHandle): WindowHandle {
    return this.#windows[this.#placeOf(hwnd) - 1]?.hwnd ?? "0";
  }

  placeBelow(hwnd: WindowHandle, after: WindowHandle): boolean {
    const window = this.#find(hwnd);
    const above = this.#find(after);
    if (!window || (!above && after !== "-1")) return false;
    this.#windows = this.#windows.filter((each) => each !== window);
    if (after === "-1" || (above && above.extendedStyle & topmost)) window.extendedStyle |= topmost;
    this.#windows.splice(above ? this.#placeOf(after) + 1 : 0, 0, window);
    return true;
  }

  className(hwnd: WindowHandle): string {
    return this.#find(hwnd)?.className ?? "";
  }

  isVisible(hwnd: WindowHandle): boolean | null {
    return this.#find(hwnd)?.visible ?? false;
  }

  isCloaked(hwnd: WindowHandle): boolean {
    return this.#find(hwnd)?.cloaked ?? false;
  }

  windowRect(hwnd: WindowHandle): ScreenRect | null {
    return this.#find(hwnd)?.rect ?? null;
  }

  extendedStyle(hwnd: WindowHandle): number | null {
    return this.#find(hwnd)?.extendedStyle ?? null;
  }

  setExtendedStyle(hwnd: WindowHandle, style: number): boolean {
    const window = this.#find(hwnd);
    if (window) window.extendedStyle = style;
    return window !== undefined;
  }

  displayAffinity(hwnd: WindowHandle): number | null {
    return this.#find(hwnd)?.affinity ?? null;
  }

  disableTransitions(): void {}

  lastInputAge(): { ms: number; ours: boolean } {
    return { ms: Math.max(0, Date.now() - this.#lastInput.at), ours: this.#lastInput.ours };
  }

  pressChord(virtualKeys: readonly number[]): boolean {
    const alt = 0x12;
    this.#altTapped = virtualKeys.length === 1 && virtualKeys[0] === alt;
    this.#chords.push({ hwnd: this.#foreground, keys: [...virtualKeys] });
    this.#lastInput = { at: Date.now(), ours: true };
    return true;
  }

  releaseHeldInput(): void {}

  hearInput(listener: (event: InputEvent) => void): () => void {
    const place = (event: InputEvent) => listener(event);
    this.#listeners.add(place);
    const stopHook = process.env.DISPLAY || process.platform === "win32" ? hearGlobalInput(listener) : null;
    return () => {
      this.#listeners.delete(place);
      stopHook?.();
    };
  }

  startMagnification(): boolean {
    return this.#magnification !== "is missing";
  }

  showSystemCursor(shown: boolean): boolean {
    if (this.#magnification === "works") this.#systemCursorShown = shown;
    return this.#magnification === "works";
  }

  stopMagnification(): void {}

  processes(): RunningProcess[] {
    return this.#processes.map(({ pid, parentPid, exe }) => ({ pid, parentPid, exe }));
  }

  processExeName(pid: number): string | null {
    return this.#processes.find((running) => running.pid === pid)?.exe ?? null;
  }

  processPath(pid: number): string | null {
    return this.#processes.find((running) => running.pid === pid)?.path ?? null;
  }

  killTree(pid: number): boolean {
    const found = this.#processes.find((running) => running.pid === pid);
    if (!found) return false;
    const children = this.#processes.filter((running) => running.parentPid === pid);
    found.child?.kill("SIGKILL");
    if (!found.unkillable) this.endProcess(pid);
    for (const child of children) this.killTree(child.pid);
    return true;
  }

  endWithProgram(): boolean {
    return true;
  }

  /** Runs no file, whatever the path: the process is one in memory, like all others here. */
  async startProgram(exePath: string): Promise<void> {
    const how = this.#programStart;
    if ("refused" in how) throw new Error(how.refused);
    const exe = basename(exePath);
    const pid = this.startProcess({ exe });
    const name = SOFTWARE_NAMES.find((each) => isPartOf(each, exe));
    setTimeout(() => name && this.processExeName(pid) && this.openSoftware(name), how.windowsAfterMs).unref();
  }

  async signatureReport(path: string): Promise<SignatureReport | null> {
    return signatureOf(path);
  }

  registryValue(key: RegistryPath, name: string): RegistryData | null {
    return this.#registry.find((value) => isSame(value.key, key) && isSame(value.name, name))?.data ?? null;
  }

  /** The one script that stays is the mic guard's. */
  startPowerShell(scriptFile: string): ChildProcess {
    return this.#microphone.startWatcher(scriptFile);
  }

  registryKeys(key: RegistryPath): string[] {
    const under = this.#registry.filter((value) => isSame(value.key.slice(0, key.length + 1), `${key}\\`));
    return [...new Set(under.map((value) => value.key.slice(key.length + 1).replace(/\\.*/, "")))].sort();
  }

  async runPowerShell(script: string, run?: PowerShellRun): Promise<string> {
    this.#scriptsRun += 1;
    const answer = this.#scriptAnswers.find(({ part }) => script.includes(part));
    if (answer) return answer.output;
    const browsers = run?.inputs?.CORVANE_BROWSER_WINDOWS?.split(",");
    if (!browsers) throw new Error("The practice's desktop has no answer for this PowerShell script");
    return JSON.stringify(Object.fromEntries(browsers.map((hwnd) => [hwnd, [this.#find(hwnd)?.address ?? ""]])));
  }

  /** The other programs' windows that can be seen, topmost first. */
  #onScreen(): { title: string; rect: ScreenRect }[] {
    return this.#windows.flatMap(({ own, visible, minimised, title, rect }) =>
      !own && visible && !minimised && rect ? [{ title, rect }] : [],
    );
  }

  #find(hwnd: WindowHandle): PracticeWindow | undefined {
    return this.#windows.find((window) => window.hwnd === hwnd);
  }

  #mustFind(hwnd: WindowHandle): PracticeWindow {
    const window = this.#find(hwnd);
    if (!window) throw new Error(`The practice's desktop has no window ${hwnd}`);
    return window;
  }

  #placeOf(hwnd: WindowHandle): number {
    const place = this.#windows.findIndex((window) => window.hwnd === hwnd);
    return place === -1 ? Number.POSITIVE_INFINITY : place;
  }

  #seen({ cloaked, extendedStyle, affinity, address, own, ...window }: PracticeWindow): TitledWindow {
    const exe = this.processExeName(window.pid)?.toLowerCase() ?? null;
    return { ...window, exe };
  }

  async #takeForeground(hwnd: WindowHandle, allowed: boolean): Promise<boolean> {
    // On Windows another thread does it: whoever doesn't wait finds the foreground where it was.
    await Promise.resolve();
    const window = this.#find(hwnd);
    if (window && allowed) this.#bringForward(window);
    return this.#foreground === hwnd;
  }

  #bringForward(window: PracticeWindow): void {
    const before = this.#find(this.#foreground);
    if (before !== window) before?.own?.blur();
    this.#foreground = window.hwnd;
    this.#altTapped = false;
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
}

function isPartOf(name: SoftwareName, exe: string | null): boolean {
  return SOFTWARE[name].some((window: SoftwareWindow) => window.exe === exe);
}

/** The registry doesn't mind case. */
function isSame(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}
