/** Gathers blocks of any length into chunks of one. */
export class ChunkAccumulator {
  #chunk: Float32Array;
  #filled = 0;

  constructor(size: number) {
    if (!(size >= 1)) throw new Error("ChunkAccumulator: size must be positive");
    this.#chunk = new Float32Array(Math.floor(size));
  }

  /** The chunks that these samples have completed. None of them is written again. */
  push(samples: Float32Array): Float32Array[] {
    const completed: Float32Array[] = [];
    for (let rest = samples; rest.length > 0; ) {
      const piece = rest.subarray(0, this.#chunk.length - this.#filled);
      this.#chunk.set(piece, this.#filled);
      this.#filled += piece.length;
      rest = rest.subarray(piece.length);
      if (this.#filled < this.#chunk.length) break;
      completed.push(this.#chunk);
      this.#chunk = new Float32Array(this.#chunk.length);
      this.#filled = 0;
    }
    return completed;
  }
}
