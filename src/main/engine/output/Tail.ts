/** Keeps the end of a text that may grow without limit. */
export class Tail {
  #text = "";
  readonly #max: number;

  constructor(max: number) {
    this.#max = max;
  }

  add(text: string): void {
    this.#text += text;
    // Cutting only now and then keeps the cost of a long text even.
    if (this.#text.length > 2 * this.#max) this.#text = this.#text.slice(-this.#max);
  }

  get text(): string {
    return this.#text.slice(-this.#max);
  }
}
