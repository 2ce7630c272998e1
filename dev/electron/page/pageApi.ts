// These functions run inside a page, as text: each may use nothing but its parameters and the page's own globals.

import type { Bridge } from "./bridge.ts";
import type { Wire } from "./wire.ts";

/** What a page's API world sends to the main process. */
export type FromPage =
  | { kind: "invoke"; id: number; url: string; channel: string; values: unknown[] }
  | { kind: "send"; url: string; channel: string; values: unknown[] }
  | { kind: "press" }
  | { kind: "broken"; error: string }
  | { kind: "key"; key: string; code: string; control: boolean; shift: boolean; alt: boolean };

/** What the main process sends to a page's API world. */
export type ToPage =
  | { kind: "answer"; id: number; value: unknown }
  | { kind: "refusal"; id: number; error: string }
  | { kind: "event"; channel: string; values: unknown[] };

/** The page API as Node would call a CommonJS module. */
type PageApi = (require: (name: string) => unknown, module: object, exports: object) => void;

/** In the page's own world: what the API world exposes becomes a property of `window`. */
export function receiveExposed(bridge: Bridge): void {
  bridge.onPassed((name, value) => {
    Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
  });
}

/** In the API world: runs the page API with Electron's modules, and answers how messages reach it. */
export function runPageApi(
  bridge: Bridge,
  wire: Wire,
  toMain: (text: string) => void,
  pageApi: PageApi,
): (text: string) => void {
  type Listener = (event: object, ...values: unknown[]) => void;
  const listeners = new Map<string, Set<Listener>>();
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  let lastId = 0;
  const post = (message: FromPage) => toMain(wire.write(message));

  const ipcRenderer = {
    on(channel: string, listener: Listener) {
      listeners.set(channel, new Set(listeners.get(channel)).add(listener));
    },
    removeListener(channel: string, listener: Listener) {
      listeners.get(channel)?.delete(listener);
    },
    send(channel: string, ...values: unknown[]) {
      post({ kind: "send", url: location.href, channel, values });
    },
    invoke(channel: string, ...values: unknown[]) {
      return new Promise((resolve, reject) => {
        lastId += 1;
        post({ kind: "invoke", id: lastId, url: location.href, channel, values });
        waiting.set(lastId, {
          resolve,
          reject: (error) => reject(new Error(`Error invoking remote method '${channel}': ${error.message}`)),
        });
      });
    },
  };
  const contextBridge = {
    exposeInMainWorld: (name: string, value: unknown) => bridge.pass(name, value),
  };

  addEventListener(
    "keydown",
    ({ key, code, ctrlKey, shiftKey, altKey, isTrusted }) => {
      if (isTrusted) post({ kind: "key", key, code, control: ctrlKey, shift: shiftKey, alt: altKey });
    },
    true,
  );
  addEventListener("pointerdown", ({ isTrusted }) => isTrusted && post({ kind: "press" }), true);

  const module = { exports: {} };
  try {
    pageApi(() => ({ contextBridge, ipcRenderer }), module, module.exports);
  } catch (error) {
    post({ kind: "broken", error: String(error) });
  }

  return (text) => {
    const message = wire.read(text) as ToPage;
    if (message.kind === "event") {
      for (const listener of listeners.get(message.channel) ?? []) listener({}, ...message.values);
      return;
    }
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === "answer") call?.resolve(message.value);
    else call?.reject(new Error(message.error));
  };
}
