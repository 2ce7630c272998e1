// These functions run inside a page, as text: each may use nothing but its parameters and the page's own globals.

import type { Bridge } from "./bridge.ts";
import type { Wire } from "./wire.ts";

/** What a page's API world sends to the main process. */
export type FromPage =
  | { kind: "invoke"; id: number; url: string; channel: string; values: unknown[] }
  | { kind: "send"; url: string; channel: string; values: unknown[] }
  | { kind: "press" }
  | { kind: "key"; key: string; code: string; control: boolean; shift: boolean; alt: boolean; meta: boolean };

/** What the main process sends to a page's API world. */
export type ToPage =
  | { kind: "answer"; id: number; value: unknown }
  | { kind: "refusal"; id: number; error: string }
  | { kind: "event"; channel: string; values: unknown[] };

/** The page API as Node would call a CommonJS module. */
type PageApi = (require: (name: string) => unknown, process: object, module: object, exports: object) => void;

export interface PageFacts {
  arguments: string[];
  platform: string;
  versions: Record<string, string | undefined>;
}

/** In the page's own world: what the API world exposes becomes a property of `window`. */
export function receiveExposed(bridge: Bridge): void {
  const freeze = (value: unknown): unknown => {
    if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) return value;
    for (const item of Object.values(value)) freeze(item);
    return Object.freeze(value);
  };
  bridge.onPassed((name, value) => {
    Object.defineProperty(globalThis, name, { value: freeze(value), enumerable: true });
  });
}

/** In the API world: runs the page API with Electron's modules, and answers how messages reach it. */
export function runPageApi(
  bridge: Bridge,
  wire: Wire,
  post: (text: string) => void,
  facts: PageFacts,
  pageApi: PageApi | null,
): (text: string) => void {
  type Listener = (event: object, ...values: unknown[]) => void;
  const listeners = new Map<string, { listener: Listener; once: boolean }[]>();
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  let lastId = 0;

  const add = (channel: string, listener: Listener, once: boolean) => {
    listeners.set(channel, [...(listeners.get(channel) ?? []), { listener, once }]);
    return ipcRenderer;
  };
  const remove = (channel: string, listener: Listener) => {
    listeners.set(
      channel,
      (listeners.get(channel) ?? []).filter((entry) => entry.listener !== listener),
    );
    return ipcRenderer;
  };
  const ipcRenderer = {
    on: (channel: string, listener: Listener) => add(channel, listener, false),
    addListener: (channel: string, listener: Listener) => add(channel, listener, false),
    once: (channel: string, listener: Listener) => add(channel, listener, true),
    off: remove,
    removeListener: remove,
    removeAllListeners(channel?: string) {
      if (channel === undefined) listeners.clear();
      else listeners.delete(channel);
      return ipcRenderer;
    },
    send(channel: string, ...values: unknown[]) {
      post(wire.write({ kind: "send", url: location.href, channel, values }));
    },
    invoke(channel: string, ...values: unknown[]) {
      return new Promise((resolve, reject) => {
        lastId += 1;
        post(wire.write({ kind: "invoke", id: lastId, url: location.href, channel, values }));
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
    ({ key, code, ctrlKey, shiftKey, altKey, metaKey, isTrusted }) => {
      if (!isTrusted) return;
      const held = { control: ctrlKey, shift: shiftKey, alt: altKey, meta: metaKey };
      post(wire.write({ kind: "key", key, code, ...held }));
    },
    true,
  );

  addEventListener("pointerdown", ({ isTrusted }) => isTrusted && post(wire.write({ kind: "press" })), true);

  if (pageApi) {
    const modules: Record<string, unknown> = { electron: { contextBridge, ipcRenderer } };
    const require = (name: string) => {
      if (name in modules) return modules[name];
      throw new Error(`module not found: ${name}`);
    };
    const process = {
      type: "renderer",
      sandboxed: true,
      contextIsolated: true,
      isMainFrame: true,
      platform: facts.platform,
      versions: facts.versions,
      argv: facts.arguments,
      env: {},
    };
    const module = { exports: {} };
    pageApi(require, process, module, module.exports);
  }

  return (text) => {
    const message = wire.read(text) as ToPage;
    if (message.kind === "event") {
      const entries = listeners.get(message.channel) ?? [];
      for (const { listener, once } of entries) {
        if (once) remove(message.channel, listener);
        listener({ sender: ipcRenderer }, ...message.values);
      }
      return;
    }
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === "answer") call?.resolve(message.value);
    else call?.reject(new Error(message.error));
  };
}
