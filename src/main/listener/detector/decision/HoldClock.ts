/** How long evidence has held. A short dip doesn't stop it. */
export class HoldClock {
  readonly #graceMs: number;
  #sinceMs: number | null = null;
  #lastHoldMs = 0;
  #pausedAtMs: number | null = null;

  constructor(graceMs: number) {
    this.#graceMs = graceMs;
  }

  get running(): boolean {
    return this.#sinceMs !== null;
  }

  heldMs(nowMs: number): number {
    return Math.max(0, nowMs - (this.#sinceMs ?? nowMs));
  }

  run(nowMs: number, holds: boolean): void {
    if (this.#sinceMs !== null) this.#sinceMs += nowMs - (this.#pausedAtMs ?? nowMs);
    this.#pausedAtMs = null;
    if (holds) this.#sinceMs ??= nowMs;
    this.#note(nowMs, holds);
  }

  /** The time until it runs again doesn't count, but a long dip still stops it. */
  pause(nowMs: number, holds: boolean): void {
    this.#note(nowMs, holds);
    if (this.running) this.#pausedAtMs ??= nowMs;
  }

  stop(): void {
    this.#sinceMs = null;
    this.#pausedAtMs = null;
  }

  #note(nowMs: number, holds: boolean): void {
    if (holds) this.#lastHoldMs = nowMs;
    else if (nowMs - this.#lastHoldMs > this.#graceMs) this.stop();
  }
}
