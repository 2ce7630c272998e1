/** No line of the engine is this long; what comes after is dropped up to the line's end. */
const LONGEST_LINE = 1024 * 1024;

/** Cuts text that arrives in pieces into lines. */
export class LineReader {
  #begun = "";
  readonly #onLine: (line: string) => void;

  constructor(onLine: (line: string) => void) {
    this.#onLine = onLine;
  }

  push(text: string): void {
    let from = 0;
    for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", from)) {
      const line = this.#begun + text.slice(from, end);
      this.#begun = "";
      from = end + 1;
      this.#onLine(line.endsWith("\r") ? line.slice(0, -1) : line);
    }
    if (this.#begun.length < LONGEST_LINE) this.#begun += text.slice(from);
  }

  /** What was left without a line end. */
  end(): string {
    const rest = this.#begun;
    this.#begun = "";
    return rest;
  }
}
