import { msSince } from "../../base/time/msSince.ts";

interface Dated<T> {
  value: T;
  at: number;
}

/** The last few of something by key, each for a while after it was stored or touched. */
export class Recent<T> {
  readonly #entries = new Map<string, Dated<T>>();
  readonly #max: number;
  readonly #maxAgeMs: number;

  constructor(max: number, maxAgeMs: number) {
    this.#max = max;
    this.#maxAgeMs = maxAgeMs;
  }

  /** Pushes out the one stored earliest when there are too many, however lately it was touched. */
  store(key: string, value: T, now: number): void {
    this.#entries.delete(key);
    this.#entries.set(key, { value, at: now });
    for (const [old, entry] of this.#entries) if (!this.#isFresh(entry, now)) this.#entries.delete(old);
    for (const old of [...this.#entries.keys()].slice(0, -this.#max)) this.#entries.delete(old);
  }

  touch(key: string, now: number): void {
    const entry = this.#entries.get(key);
    if (entry) entry.at = now;
  }

  get(key: string, now: number): T | null {
    const entry = this.#entries.get(key);
    return entry && this.#isFresh(entry, now) ? entry.value : null;
  }

  /** The one stored or touched last. */
  newest(now: number): T | null {
    const fresh = [...this.#entries.values()].filter((entry) => this.#isFresh(entry, now));
    return fresh.sort((a, b) => b.at - a.at)[0]?.value ?? null;
  }

  #isFresh({ at }: Dated<T>, now: number): boolean {
    return msSince(at, now) <= this.#maxAgeMs;
  }
}
