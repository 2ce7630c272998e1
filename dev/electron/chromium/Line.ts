import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { Protocol } from "./protocol.ts";

type Commands = Protocol.CommandParameters;
type Answers = Protocol.CommandReturnValues;
type Events = { [E in keyof Protocol.Events]: [Protocol.Events[E]] } & { gone: [] };

interface Waiting {
  sessionId: string | undefined;
  resolve: (result: never) => void;
  reject: (error: Error) => void;
}

/** Chromium's remote-debugging pipe: one JSON text a message, each ended by a zero byte. */
export class Pipe {
  readonly browser: Line;
  #lastId = 0;
  #waiting = new Map<number, Waiting>();
  #lines = new Map<string, Line>();
  #writable: Writable;

  constructor(writable: Writable, readable: Readable) {
    this.#writable = writable;
    // A write to a browser that has just ended is answered by its end.
    writable.on("error", () => {});
    this.browser = new Line(this, undefined);
    let rest: Buffer[] = [];
    readable.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
        rest.push(chunk.subarray(start, end));
        const text = rest.length === 1 ? rest[0]?.toString() : Buffer.concat(rest).toString();
        rest = [];
        start = end + 1;
        this.#take(JSON.parse(text ?? ""));
      }
      if (start < chunk.length) rest.push(chunk.subarray(start));
    });
  }

  send(method: string, params: unknown, sessionId: string | undefined): Promise<never> {
    this.#lastId += 1;
    const id = this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { sessionId, resolve, reject });
      this.#writable.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** The browser has ended: nobody will answer any more. */
  end(): void {
    for (const { reject } of this.#waiting.values()) reject(new Error("The browser has ended."));
    this.#waiting.clear();
    for (const line of this.#lines.values()) line.emit("gone");
    this.#lines.clear();
  }

  /** The line to a page, from the moment that the browser names it. */
  lineTo(sessionId: string): Line {
    let line = this.#lines.get(sessionId);
    if (!line) {
      line = new Line(this, sessionId);
      this.#lines.set(sessionId, line);
    }
    return line;
  }

  #take(message: {
    id?: number;
    result?: never;
    error?: { message: string };
    method?: string;
    params?: { sessionId?: string };
    sessionId?: string;
  }): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      if (message.error) waiting?.reject(new Error(message.error.message));
      else waiting?.resolve(message.result as never);
      return;
    }
    const line = message.sessionId ? this.#lines.get(message.sessionId) : this.browser;
    try {
      line?.emit(message.method as "gone", ...([message.params] as unknown as []));
    } catch (error) {
      // The program's own mistake, which costs it no other message.
      process.nextTick(() => {
        throw error;
      });
    }
    if (message.method === "Target.detachedFromTarget" && message.params?.sessionId) {
      this.#pageGone(message.params.sessionId);
    }
  }

  /** What it was asked last stays without an answer from the browser. */
  #pageGone(sessionId: string): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      waiting.reject(new Error("The page has gone."));
    }
    this.#lines.get(sessionId)?.emit("gone");
    this.#lines.delete(sessionId);
  }
}

/** Commands to, and events from, the browser itself or one of its pages. */
export class Line extends EventEmitter<Events> {
  #pipe: Pipe;
  #sessionId: string | undefined;

  constructor(pipe: Pipe, sessionId: string | undefined) {
    super();
    this.#pipe = pipe;
    this.#sessionId = sessionId;
  }

  send<M extends keyof Commands>(method: M, params?: Commands[M]): Promise<Answers[M]> {
    return this.#pipe.send(method, params, this.#sessionId);
  }
}
