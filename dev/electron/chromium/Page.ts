import type { Line } from "./Line.ts";
import type { Protocol } from "./protocol.ts";

export interface OpenedPage {
  line: Line;
  /** Also the id of the page's main frame. */
  targetId: string;
}

/** A page that may still be opening: what it is told and asked waits until it is there, in order. */
export class Page {
  readonly opened: Promise<OpenedPage>;

  constructor(opening: Promise<OpenedPage>) {
    this.opened = opening;
    opening.catch(() => {});
  }

  async ask<M extends keyof Protocol.CommandParameters>(method: M, params?: Protocol.CommandParameters[M]) {
    const { line } = await this.opened;
    return line.send(method, params);
  }

  /** For what needs no answer, and doesn't matter to a page that has gone. */
  tell<M extends keyof Protocol.CommandParameters>(method: M, params?: Protocol.CommandParameters[M]): void {
    this.ask(method, params).catch(() => {});
  }

  on<E extends keyof Protocol.Events>(event: E, listener: (facts: Protocol.Events[E]) => void): void {
    this.opened.then(
      ({ line }) => line.on(event, listener as never),
      () => {},
    );
  }
}
