// These functions run inside a page, as text: each may use nothing but its parameters and the page's own globals.

/** One end of the way between a page's two worlds, which share the document and nothing else. */
export interface Bridge {
  /** Gives the other world a value: plain data is copied, functions and promises are stood in for. */
  pass(name: string, value: unknown): void;
  onPassed(take: (name: string, value: unknown) => void): void;
}

/**
 * Built once in each world, with the names of the two ends. A call crosses as an event of the document, which is
 * answered before the dispatch returns, so that functions behind the bridge answer at once as Electron's do.
 */
export function buildBridge(here: string, there: string): Bridge {
  type Message =
    | { kind: "pass"; name: string; value: unknown }
    | { kind: "call"; id: number; values: unknown[] }
    | { kind: "answer"; value?: unknown; error?: string }
    | { kind: "settled"; id: number; value?: unknown; error?: string };
  type StandIn = { [key: string]: ["function" | "promise", number] };

  const mark = "$bridge";
  const functions: ((...values: unknown[]) => unknown)[] = [];
  const idOf = new WeakMap<object, number>();
  const proxies = new Map<number, unknown>();
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  let lastPromise = 0;
  const { document, CustomEvent } = globalThis;
  const dispatch = document.dispatchEvent.bind(document);
  let answer: Message | null = null;
  let take: (name: string, value: unknown) => void = () => {};

  const post = (message: Message): void => {
    dispatch(new CustomEvent(there, { detail: message }));
  };
  const textOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

  const wrap = (value: unknown): unknown => {
    if (typeof value === "function") {
      let id = idOf.get(value);
      if (id === undefined) {
        id = functions.push(value as (...values: unknown[]) => unknown) - 1;
        idOf.set(value, id);
      }
      return { [mark]: ["function", id] };
    }
    if (value instanceof Promise) {
      lastPromise += 1;
      const id = lastPromise;
      value.then(
        (result) => post({ kind: "settled", id, value: wrap(result) }),
        (error) => post({ kind: "settled", id, error: textOf(error) }),
      );
      return { [mark]: ["promise", id] };
    }
    if (Array.isArray(value)) return value.map(wrap);
    if (isPlain(value)) return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, wrap(item)]));
    return value;
  };

  const unwrap = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(unwrap);
    if (!isPlain(value)) return value;
    const standIn = (value as StandIn)[mark];
    if (!standIn) return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, unwrap(item)]));
    const [kind, id] = standIn;
    if (kind === "promise") return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
    let proxy = proxies.get(id);
    if (!proxy) {
      proxy = (...values: unknown[]) => call(id, values);
      proxies.set(id, proxy);
    }
    return proxy;
  };

  const isPlain = (value: unknown): value is object =>
    typeof value === "object" && value !== null && Object.prototype.toString.call(value) === "[object Object]";

  const call = (id: number, values: unknown[]): unknown => {
    answer = null;
    post({ kind: "call", id, values: values.map(wrap) });
    const given = answer as Message | null;
    answer = null;
    if (given?.kind !== "answer") throw new Error("An object could not be cloned.");
    if (given.error !== undefined) throw new Error(given.error);
    return unwrap(given.value);
  };

  document.addEventListener(here, (event) => {
    // What can't be copied between the worlds arrives as null.
    const message = (event as CustomEvent<Message | null>).detail;
    if (message?.kind === "pass") take(message.name, unwrap(message.value));
    if (message?.kind === "answer") answer = message;
    if (message?.kind === "call") {
      try {
        post({ kind: "answer", value: wrap(functions[message.id]?.(...message.values.map(unwrap))) });
      } catch (error) {
        post({ kind: "answer", error: textOf(error) });
      }
    }
    if (message?.kind === "settled") {
      const promise = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error !== undefined) promise?.reject(new Error(message.error));
      else promise?.resolve(unwrap(message.value));
    }
  });

  return {
    pass: (name, value) => post({ kind: "pass", name, value: wrap(value) }),
    onPassed(next) {
      take = next;
    },
  };
}
