import { table } from "../numbers.ts";

/** The forward Fourier transform of one size: radix 2, in place, not scaled. */
export class Fft {
  readonly #cos: Float64Array;
  readonly #sin: Float64Array;
  readonly #reversed: Uint32Array;

  constructor(size: number) {
    const bits = Math.log2(size);
    if (size < 2 || !Number.isInteger(bits)) throw new Error("Fft: size must be a power of two >= 2");
    this.#cos = table(size / 2, (i) => Math.cos((2 * Math.PI * i) / size));
    this.#sin = table(size / 2, (i) => Math.sin((2 * Math.PI * i) / size));
    this.#reversed = new Uint32Array(size);
    for (let i = 1; i < size; i += 1) this.#reversed[i] = (this.#reversed[i >> 1]! >> 1) | ((i & 1) << (bits - 1));
  }

  transform(re: Float64Array, im: Float64Array): void {
    const size = this.#reversed.length;
    this.#reorder(re);
    this.#reorder(im);
    for (let half = 1; half < size; half *= 2) {
      const step = size / (2 * half);
      for (let j = 0; j < half; j += 1) {
        const cos = this.#cos[j * step]!;
        const sin = this.#sin[j * step]!;
        for (let a = j; a < size; a += 2 * half) {
          const b = a + half;
          const turnedRe = re[b]! * cos + im[b]! * sin;
          const turnedIm = im[b]! * cos - re[b]! * sin;
          re[b] = re[a]! - turnedRe;
          im[b] = im[a]! - turnedIm;
          re[a]! += turnedRe;
          im[a]! += turnedIm;
        }
      }
    }
  }

  #reorder(values: Float64Array): void {
    const reversed = this.#reversed;
    for (let i = 0; i < reversed.length; i += 1) {
      const j = reversed[i]!;
      if (j <= i) continue;
      const kept = values[i]!;
      values[i] = values[j]!;
      values[j] = kept;
    }
  }
}
