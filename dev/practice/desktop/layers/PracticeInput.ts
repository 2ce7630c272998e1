import type { InputEvent, WindowHandle } from "../../../../src/main/platform/contract.ts";
import { hearGlobalInput } from "../../../../src/main/platform/inputHook.ts";
import { PracticeWindows } from "./PracticeWindows.ts";
import type { PracticeWindow } from "./window.ts";

/** What a program must do to get the foreground; each step includes the ones before it. */
type ForegroundGuard = "open" | "needsAltTap" | "needsAttachedInput" | "closed";

type Magnification = "works" | "is missing" | "refuses";

/** Keyboard, mouse and its pointer, in the person's hand or the program's, and who may take the foreground. */
export class PracticeInput extends PracticeWindows {
  #guard: ForegroundGuard = "open";
  #altTapped = false;
  #lastInput = { at: Date.now() - 3_600_000, ours: false };
  #chords: { hwnd: WindowHandle; keys: number[] }[] = [];
  #listeners = new Set<(event: InputEvent) => void>();
  #magnification: Magnification = "works";
  #systemCursorShown = true;

  // What a test does.

  /** The person brings a window forward; no guard holds them back. */
  personFocuses(hwnd: WindowHandle): void {
    this.bringForward(this.mustFind(hwnd));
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

  magnificationIs(how: Magnification): void {
    this.#magnification = how;
  }

  systemCursorShown(): boolean {
    return this.#systemCursorShown;
  }

  // What the program asks.

  setForeground(hwnd: WindowHandle): Promise<boolean> {
    return this.#takeForeground(hwnd, this.#guard === "open" || (this.#guard === "needsAltTap" && this.#altTapped));
  }

  setForegroundAttached(hwnd: WindowHandle): Promise<boolean> {
    return this.#takeForeground(hwnd, this.#guard !== "closed");
  }

  lastInputAge(): { ms: number; ours: boolean } {
    return { ms: Math.max(0, Date.now() - this.#lastInput.at), ours: this.#lastInput.ours };
  }

  pressChord(virtualKeys: readonly number[]): boolean {
    const alt = 0x12;
    this.#altTapped = virtualKeys.length === 1 && virtualKeys[0] === alt;
    this.#chords.push({ hwnd: this.getForegroundWindow(), keys: [...virtualKeys] });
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

  protected override bringForward(window: PracticeWindow): void {
    this.#altTapped = false;
    super.bringForward(window);
  }

  async #takeForeground(hwnd: WindowHandle, allowed: boolean): Promise<boolean> {
    // On Windows another thread does it: whoever doesn't wait finds the foreground where it was.
    await Promise.resolve();
    const window = this.find(hwnd);
    if (window && allowed) this.bringForward(window);
    return this.getForegroundWindow() === hwnd;
  }
}
