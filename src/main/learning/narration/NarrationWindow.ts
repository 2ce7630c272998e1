import type { BrowserWindow } from "electron";
import type { NarrationPage } from "../../../shared/narration.ts";
import { buildSettings } from "../../base/buildSettings.ts";
import { log } from "../../base/log.ts";
import { unlessAborted, withTimeout } from "../../base/time/timing.ts";
import { openMicrophoneWindow, whenLeftAlone } from "../../webApp/microphoneWindow.ts";
import { ownPageUrl } from "../../webApp/ownPages.ts";

export const CAPTURE_PARTITION = "corvane-demo-audio";
const CAPTURE_START_TIMEOUT_MS = 8000;
const CAPTURE_STOP_TIMEOUT_MS = 15_000;

/** The hidden window that records a narration, and the calls into its page. Every call ends when the window does. */
export class NarrationWindow {
  readonly #window: BrowserWindow;
  readonly #gone = new AbortController();

  constructor() {
    this.#window = openMicrophoneWindow({
      role: "narration",
      page: "narration",
      title: "Corvane teach-mode narration",
      partition: CAPTURE_PARTITION,
      pageApi: null,
      socketOrigin: buildSettings.speechStreamOrigin,
    });
    this.whenGone(whenLeftAlone(() => this.close()));
    this.#window.once("closed", () => this.close());
    this.#window.webContents.once("render-process-gone", (_event, { reason }) => {
      if (this.isOpen) log("demoAudio", `the narration page is gone (silent demo): ${reason}`);
      // Not from inside the event: the shell is still clearing the page's process away.
      setImmediate(() => this.close());
    });
  }

  get isOpen(): boolean {
    return !this.#gone.signal.aborted;
  }

  whenGone(listener: () => void): void {
    this.#gone.signal.addEventListener("abort", listener);
  }

  load(): Promise<void> {
    return this.#within(CAPTURE_START_TIMEOUT_MS, this.#window.loadURL(ownPageUrl("narration")));
  }

  async call<Name extends keyof NarrationPage>(
    name: Name,
    ...values: Parameters<NarrationPage[Name]>
  ): Promise<Awaited<ReturnType<NarrationPage[Name]>>> {
    this.#gone.signal.throwIfAborted();
    const answer = this.#window.webContents.executeJavaScript(`narration.${name}(...${JSON.stringify(values)})`);
    return await this.#within(
      name === "stop" || name === "audio" ? CAPTURE_STOP_TIMEOUT_MS : CAPTURE_START_TIMEOUT_MS,
      answer,
    );
  }

  /** What it has recorded goes with it. */
  close(): void {
    this.#gone.abort(new Error("the narration window is gone"));
    if (!this.#window.isDestroyed()) this.#window.destroy();
  }

  #within<T>(ms: number, work: Promise<T>): Promise<T> {
    return withTimeout(unlessAborted(work, this.#gone.signal), ms, "the narration page did not answer");
  }
}
