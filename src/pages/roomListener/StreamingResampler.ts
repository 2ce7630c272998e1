import { TARGET_SAMPLE_RATE } from "../../shared/roomCapture.ts";

const ZERO_CROSSINGS = 8;
/** Of the kernel's table, for each input sample. */
const POINTS = 256;

/** Changes the sample rate with a windowed sinc, without a seam between one block and the next. */
export class StreamingResampler {
  /** The way through the input from one output to the next. */
  readonly #step: number;
  /** Half the kernel's width, in input samples. */
  readonly #span: number;
  readonly #kernel: Float64Array;
  #history = new Float32Array(0);
  /** Of the next output, counted from the history's first sample. */
  #position = 0;

  constructor(fromRate: number, toRate = TARGET_SAMPLE_RATE) {
    if (!(fromRate > 0 && toRate > 0)) throw new Error("StreamingResampler: rates must be positive");
    const cutOff = Math.min(1, toRate / fromRate) * 0.94;
    this.#step = fromRate / toRate;
    this.#span = Math.ceil(ZERO_CROSSINGS / cutOff);
    this.#kernel = Float64Array.from({ length: this.#span * POINTS + 2 }, (_, i) => {
      const distance = i / POINTS;
      return cutOff * sinc(cutOff * distance) * blackman(distance / this.#span);
    });
  }

  process(input: Float32Array): Float32Array {
    if (this.#step === 1) return input.slice();
    const samples = new Float32Array(this.#history.length + input.length);
    samples.set(this.#history);
    samples.set(input, this.#history.length);

    const output: number[] = [];
    for (; this.#position + this.#span < samples.length; this.#position += this.#step)
      output.push(this.#valueAt(this.#position, samples));

    const done = Math.max(0, Math.floor(this.#position) - this.#span);
    this.#history = samples.slice(done);
    this.#position -= done;
    return Float32Array.from(output);
  }

  #valueAt(position: number, samples: Float32Array): number {
    const kernel = this.#kernel;
    const centre = Math.floor(position);
    let sum = 0;
    for (let i = Math.max(0, centre - this.#span + 1); i <= centre + this.#span; i += 1) {
      const place = Math.abs(position - i) * POINTS;
      const point = Math.floor(place);
      sum += samples[i]! * (kernel[point]! + (kernel[point + 1]! - kernel[point]!) * (place - point));
    }
    return sum;
  }
}

const sinc = (x: number) => (x === 0 ? 1 : Math.sin(Math.PI * x) / (Math.PI * x));
const blackman = (x: number) => (x < 1 ? 0.42 + 0.5 * Math.cos(Math.PI * x) + 0.08 * Math.cos(2 * Math.PI * x) : 0);
