import { msSince } from "../../base/time/msSince.ts";

/** The last answer of a probe that is asked now and then. Null is "nobody can tell", and so is a probe that fails. */
export class Polled<T> {
  value: T | null = null;

  readonly #read: () => T | null | Promise<T | null>;
  readonly #everyMs: number;
  #askedAt = Number.NEGATIVE_INFINITY;
  #inFlight = false;

  constructor(read: () => T | null | Promise<T | null>, everyMs: number) {
    this.#read = read;
    this.#everyMs = everyMs;
  }

  maybeRefresh(now: number): void {
    if (this.#inFlight || msSince(this.#askedAt, now) < this.#everyMs) return;
    this.#askedAt = now;
    void this.#refresh();
  }

  reset(): void {
    this.value = null;
    this.#askedAt = Number.NEGATIVE_INFINITY;
  }

  /** A plain answer is there at once. */
  async #refresh(): Promise<void> {
    this.#inFlight = true;
    try {
      const answer = this.#read();
      this.value = answer instanceof Promise ? await answer : answer;
    } catch {
      this.value = null;
    }
    this.#inFlight = false;
  }
}
