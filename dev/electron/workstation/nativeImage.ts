// Electron's images answer at once, so Chromium can't serve them. JPEG only.
// The program stands still meanwhile. A decoder in plain JavaScript needs a second for one screen, and on a busy machine
// so many that the room listener takes its microphone for stalled.
import { decode } from "@cwasm/jpeg-turbo";
import jpeg from "jpeg-js";

/** Red, green, blue and alpha for each pixel. */
interface Bitmap extends Electron.Size {
  data: Uint8Array;
}

const EMPTY: Bitmap = { width: 0, height: 0, data: new Uint8Array() };

class NativeImage implements Pick<Electron.NativeImage, "isEmpty" | "getSize" | "toBitmap" | "toJPEG"> {
  readonly #bitmap: Bitmap;
  /** What it was made from: encoding it anew would stop the program for a quarter of a second. */
  readonly #jpeg: Buffer | undefined;

  constructor(bitmap: Bitmap, source?: Buffer) {
    this.#bitmap = bitmap;
    this.#jpeg = source;
  }

  isEmpty(): boolean {
    return this.#bitmap.data.length === 0;
  }

  getSize(): Electron.Size {
    return { width: this.#bitmap.width, height: this.#bitmap.height };
  }

  /** Blue comes first, as in Electron. */
  toBitmap(): Buffer {
    const { data } = this.#bitmap;
    return Buffer.from(data.map((_, at) => data[at % 2 === 0 ? at ^ 2 : at] ?? 0));
  }

  toJPEG(quality: number): Buffer {
    return this.#jpeg ?? jpeg.encode(this.#bitmap, quality).data;
  }

  /** Each pixel is the mean of the box that it stands for. */
  resize({ width, height }: Electron.Size): NativeImage {
    if (this.isEmpty()) return this;
    const from = this.#bitmap;
    const data = new Uint8Array(width * height * 4);
    for (let at = 0; at < data.length; at += 1) {
      const [left, right] = span(Math.floor(at / 4) % width, from.width / width);
      const [top, bottom] = span(Math.floor(at / 4 / width), from.height / height);
      let sum = 0;
      for (let y = top; y < bottom; y += 1) {
        for (let x = left; x < right; x += 1) sum += from.data[(y * from.width + x) * 4 + (at % 4)] ?? 0;
      }
      data[at] = Math.round(sum / ((right - left) * (bottom - top)));
    }
    return new NativeImage({ width, height, data });
  }
}

/** A screen that hasn't changed gives the same bytes again. Held weakly, or its pixels would count as the program's. */
const decoded = new WeakMap<Buffer, WeakRef<NativeImage>>();

export const nativeImage = {
  /** Data that can't be decoded gives an empty image, and no error. */
  createFromBuffer(bytes: Buffer): NativeImage {
    try {
      const image = decoded.get(bytes)?.deref() ?? new NativeImage(bitmapOf(bytes), bytes);
      decoded.set(bytes, new WeakRef(image));
      return image;
    } catch {
      return new NativeImage(EMPTY);
    }
  },
};

function bitmapOf(bytes: Buffer): Bitmap {
  const { width, height, data } = decode(bytes);
  return { width, height, data: new Uint8Array(data.buffer) };
}

function span(index: number, step: number): [from: number, to: number] {
  const from = Math.floor(index * step);
  return [from, Math.max(from + 1, Math.floor((index + 1) * step))];
}
