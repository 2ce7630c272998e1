/** Keeps at least the last `max` characters of a text that may grow without limit, and at most twice as many. */
export class Tail {
  #older = "";
  #newer = "";
  readonly #max: number;

  constructor(max: number) {
    this.#max = max;
  }

  add(text: string): void {
    if (this.#newer.length >= this.#max) {
      this.#older = this.#newer;
      this.#newer = "";
    }
    this.#newer += text;
  }

  get text(): string {
    return (this.#older + this.#newer).slice(-this.#max);
  }
}
