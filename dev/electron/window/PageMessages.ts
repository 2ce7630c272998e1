import { readFileSync } from "node:fs";
import type { Page } from "../chromium/Page.ts";
import { ipcMain } from "../ipcMain.ts";
import { fromBrowser } from "../network/ownSchemes.ts";
import type { FromPage, ToPage } from "../page/pageApi.ts";
import { API_WORLD, apiWorldScript, FROM_MAIN, pageWorldScript, TO_MAIN, wire } from "../page/scripts.ts";

/** What a person does in a page. */
export type Input = Extract<FromPage, { kind: "key" | "press" }>;
export type Key = Extract<FromPage, { kind: "key" }>;

/** The messages between the main process and the page API of one page. */
export class PageMessages {
  #page: Page;
  #sender: Electron.WebContents;
  #pageApiFile: string | undefined;
  #onInput: (input: Input) => void;
  /** The API world of the document that the page shows now. */
  #world: number | null = null;

  constructor(
    page: Page,
    sender: Electron.WebContents,
    pageApiFile: string | undefined,
    onInput: (input: Input) => void,
  ) {
    this.#page = page;
    this.#sender = sender;
    this.#pageApiFile = pageApiFile;
    this.#onInput = onInput;

    void page.opened.then(
      ({ targetId }) => {
        page.on("Runtime.executionContextCreated", ({ context }) => {
          if (context.name === API_WORLD && context.auxData?.frameId === targetId) this.#world = context.id;
        });
      },
      () => {},
    );
    page.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      if (this.#world === executionContextId) this.#world = null;
    });
    page.on("Runtime.executionContextsCleared", () => {
      this.#world = null;
    });
    page.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
      this.#take(wire.read(payload) as FromPage, executionContextId);
    });

    page.tell("Runtime.addBinding", { name: TO_MAIN, executionContextName: API_WORLD });
    page.tell("Page.addScriptToEvaluateOnNewDocument", { source: pageWorldScript });
    page.tell("Page.addScriptToEvaluateOnNewDocument", {
      source: apiWorldScript(pageApiFile ? textOf(pageApiFile) : ""),
      worldName: API_WORLD,
    });
  }

  /** An event for the page. As in Electron, a page that isn't there yet never hears of it. */
  send(channel: string, values: unknown[]): void {
    if (this.#world !== null) this.#post({ kind: "event", channel, values }, this.#world);
  }

  #post(message: ToPage, world: number): void {
    const expression = `${FROM_MAIN}(${JSON.stringify(wire.write(message))})`;
    this.#page.tell("Runtime.evaluate", { expression, contextId: world, silent: true });
  }

  #take(message: FromPage, world: number): void {
    // What was still on its way from a page that has gone.
    if (this.#sender.isDestroyed()) return;
    if (message.kind === "key" || message.kind === "press") {
      this.#onInput(message);
      return;
    }
    if (message.kind === "broken") {
      this.#sender.emit("preload-error", {}, this.#pageApiFile, new Error(message.error));
      return;
    }
    const { channel, values } = message;
    const event = { sender: this.#sender, senderFrame: { url: fromBrowser(message.url) } };
    if (message.kind === "send") {
      this.#sender.ipc.emit(channel, event, ...values);
      ipcMain.emit(channel, event, ...values);
      return;
    }
    const { id } = message;
    ipcMain
      .answer(channel, event as unknown as Electron.IpcMainInvokeEvent, values)
      .then((value) => this.#post({ kind: "answer", id, value }, world))
      .catch((error) => {
        console.error(`Error occurred in handler for '${channel}':`, error);
        this.#post({ kind: "refusal", id, error: String(error) }, world);
      });
  }
}

/** One that can't be read fails in the page, as one does that is broken. */
function textOf(pageApiFile: string): string {
  try {
    return readFileSync(pageApiFile, "utf8");
  } catch (error) {
    return `throw new Error(${JSON.stringify(String(error))})`;
  }
}
