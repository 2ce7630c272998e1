import type { ChildProcess } from "node:child_process";

/** A window handle as the decimal text of its signed value, so that two of them compare as text. "0" is no window. */
export type WindowHandle = string;

/** In physical screen pixels. */
export interface ScreenRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface TitledWindow {
  hwnd: WindowHandle;
  title: string;
  pid: number;
  /** The executable's file name in lower case, such as "opendental.exe"; null when Windows won't tell. */
  exe: string | null;
  className: string;
  visible: boolean;
  minimised: boolean;
  /** False while the window leaves its messages lying: whoever waits for it hangs too. */
  responding: boolean;
  rect: ScreenRect | null;
}

export interface ForegroundOwner {
  hwnd: WindowHandle;
  pid: number;
  exe: string | null;
}

export interface RunningProcess {
  pid: number;
  parentPid: number;
  /** The executable's file name, as Windows writes it. */
  exe: string;
}

/** What Windows says of a file's Authenticode signature. */
export interface SignatureReport {
  /** "Valid" only for an unchanged file whose chain ends in a trusted root; else such as "NotSigned" or "HashMismatch". */
  status: string;
  /** The signer's distinguished name, such as `CN="A, Inc.", O=A, C=US`; empty when there is no signer. */
  subject: string;
  /** Empty when it can't be read. */
  productVersion: string;
}

/** What a person, or a program, does with keyboard and mouse, in whichever window. Escape is key code 1. */
export type InputEvent =
  { kind: "key"; keycode: number } | { kind: "button" } | { kind: "wheel" } | { kind: "move"; x: number; y: number };

/** A secret is one text under one account name. Each call throws when the store itself refuses. */
export interface CredentialStore {
  read(account: string): string | null;
  write(account: string, secret: string): void;
  /** Whether there was one. */
  delete(account: string): boolean;
}

export type RegistryPath = `HKCU\\${string}` | `HKLM\\${string}`;

/** A text, or a whole number; a bigint where the registry keeps 64 bits. */
export type RegistryData = string | number | bigint;

export interface PowerShellRun {
  /** Reaches the script as environment variables: what comes from outside never becomes script text. */
  inputs?: Record<string, string>;
  timeoutMs: number;
}

/**
 * All that the program asks of Windows. Win32 answers it on a workstation, the practice's desktop in memory in
 * development and tests. Where neither is there, every answer is the one of an empty desktop. Nothing here throws,
 * except the credential store, PowerShell and the start of a program.
 */
export interface Desktop {
  /** Whether windows can be seen and moved here at all. */
  readonly available: boolean;

  /** The visible top-level windows that have a title, topmost first. */
  enumVisibleTitledWindows(): TitledWindow[];
  /** Any one window, with or without a title; null when there is none of that handle. */
  findWindow(hwnd: WindowHandle): TitledWindow | null;

  getForegroundWindow(): WindowHandle;
  /** Whether the window holds the foreground afterwards. */
  setForeground(hwnd: WindowHandle): Promise<boolean>;
  /** The same, while this program's input is tied to that of the program in front, which Windows lets pass more often. */
  setForegroundAttached(hwnd: WindowHandle): Promise<boolean>;
  showWindow(hwnd: WindowHandle, how: "maximise" | "restore"): void;

  /** The next top-level window below, or the topmost one when asked without a handle; "0" at the end. */
  windowBelow(hwnd: WindowHandle | null): WindowHandle;
  windowAbove(hwnd: WindowHandle): WindowHandle;
  /** Puts a window right below another one, or in the topmost band when `after` is "-1", without moving, sizing or activating it. */
  placeBelow(hwnd: WindowHandle, after: WindowHandle): boolean;
  className(hwnd: WindowHandle): string;
  isVisible(hwnd: WindowHandle): boolean | null;
  /** Whether the window is there and yet not drawn. */
  isCloaked(hwnd: WindowHandle): boolean;
  windowRect(hwnd: WindowHandle): ScreenRect | null;
  extendedStyle(hwnd: WindowHandle): number | null;
  setExtendedStyle(hwnd: WindowHandle, style: number): boolean;
  /** 0x11 keeps a window out of screen captures; null when it can't be read. */
  displayAffinity(hwnd: WindowHandle): number | null;
  /** Shows and hides the window without an animation from now on. */
  disableTransitions(hwnd: WindowHandle): void;

  /** How long ago the last input was, and whether it was this program's own keystroke. */
  lastInputAge(): { ms: number; ours: boolean } | null;
  /** Presses the virtual keys in order and releases them in reverse: one chord. */
  pressChord(virtualKeys: readonly number[]): boolean;
  /** Lets go of modifier keys and mouse buttons that someone left pressed. */
  releaseHeldInput(): void;
  /** Hears keyboard and mouse in all windows until the answer is called; null where they can't be heard. */
  hearInput(listener: (event: InputEvent) => void): (() => void) | null;

  /** Readies the one way that Windows has to hide its pointer everywhere; whether there is that way. */
  startMagnification(): boolean;
  /** Whether Windows did it. */
  showSystemCursor(shown: boolean): boolean;
  stopMagnification(): void;

  /** Starts no process; null when the list can't be had. */
  processes(): RunningProcess[] | null;
  /** The executable's file name; null when Windows won't tell. */
  processExeName(pid: number): string | null;
  /** The executable's whole path; null when Windows won't tell. */
  processPath(pid: number): string | null;
  /** Ends a process and all it started, at once; whether it was found. */
  killTree(pid: number): boolean;
  /**
   * Ties a process, and all it starts from now on, to this program: Windows ends them when the program is gone, also
   * after a crash. Whether that worked. For what works on the program's behalf, never for what it opens for a person.
   */
  endWithProgram(pid: number): boolean;
  /** Opens a program for the person, in its own folder; it lives on when this one ends. Rejects when it can't start. */
  startProgram(exePath: string): Promise<void>;
  /** Asked off the main thread. Null when there is no answer within 60 s. */
  signatureReport(path: string): Promise<SignatureReport | null>;

  /** One value of a key, "" naming its default value; null when there is none. */
  registryValue(key: RegistryPath, name: string): RegistryData | null;
  /** The names of the keys right under a key. */
  registryKeys(key: RegistryPath): string[];
  /** The output of a fixed script. Rejects when it can't start, fails, or passes its time limit. */
  runPowerShell(script: string, run: PowerShellRun): Promise<string>;
  /** Starts a script that stays, with its two outputs piped. It ends with this program at the latest. */
  startPowerShell(scriptFile: string): ChildProcess;
  readonly credentials: CredentialStore;
}
