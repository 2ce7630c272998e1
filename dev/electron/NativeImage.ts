import { readFileSync } from "node:fs";
import jpeg from "jpeg-js";
import { PNG } from "pngjs";
import type { Like } from "./like.ts";

/** Pixels as red, green, blue and alpha, row by row. */
interface Pixels {
  width: number;
  height: number;
  data: Buffer;
}

const EMPTY: Pixels = { width: 0, height: 0, data: Buffer.alloc(0) };

export class NativeImage implements Like<Electron.NativeImage, NativeImage, "crop" | "resize"> {
  readonly #pixels: Pixels;

  constructor(pixels: Pixels = EMPTY) {
    this.#pixels = pixels;
  }

  isEmpty(): boolean {
    return this.#pixels.width === 0 || this.#pixels.height === 0;
  }

  getSize(): Electron.Size {
    const { width, height } = this.#pixels;
    return { width, height };
  }

  getAspectRatio(): number {
    const { width, height } = this.#pixels;
    return this.isEmpty() ? 0 : width / height;
  }

  crop({ x, y, width, height }: Electron.Rectangle): NativeImage {
    const { width: full, data } = this.#pixels;
    const rows = Array.from({ length: height }, (_, row) => {
      const start = ((y + row) * full + x) * 4;
      return data.subarray(start, start + width * 4);
    });
    return new NativeImage({ width, height, data: Buffer.concat(rows) });
  }

  /** A missing side follows the other in proportion. */
  resize({ width, height }: Electron.ResizeOptions): NativeImage {
    if (this.isEmpty()) return this;
    const ratio = this.getAspectRatio();
    const wide = Math.max(1, Math.round(width ?? (height === undefined ? this.#pixels.width : height * ratio)));
    const high = Math.max(1, Math.round(height ?? wide / ratio));
    return new NativeImage(averaged(this.#pixels, wide, high));
  }

  /** Blue comes first, as in the bitmaps of Windows. */
  toBitmap(): Buffer {
    const bitmap = Buffer.from(this.#pixels.data);
    for (let at = 0; at < bitmap.length; at += 4) {
      bitmap[at] = this.#pixels.data[at + 2] ?? 0;
      bitmap[at + 2] = this.#pixels.data[at] ?? 0;
    }
    return bitmap;
  }

  toJPEG(quality: number): Buffer {
    return this.isEmpty() ? Buffer.alloc(0) : jpeg.encode(this.#pixels, quality).data;
  }

  toPNG(): Buffer {
    return this.isEmpty() ? Buffer.alloc(0) : PNG.sync.write(Object.assign(new PNG(this.getSize()), this.#pixels));
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString("base64")}`;
  }
}

/** What the program asks for as `nativeImage`. */
export const nativeImage = {
  createEmpty: () => new NativeImage(),
  createFromPath(path: string): NativeImage {
    try {
      return nativeImage.createFromBuffer(readFileSync(path));
    } catch {
      return new NativeImage();
    }
  },
  createFromDataURL: (url: string) =>
    nativeImage.createFromBuffer(Buffer.from(url.slice(url.indexOf(",") + 1), "base64")),
  createFromBuffer: (buffer: Buffer) => new NativeImage(decode(buffer)),
  createFromBitmap: (data: Buffer, { width, height }: Electron.Size) =>
    // Turning blue and red round works both ways.
    new NativeImage({ width, height, data: new NativeImage({ width, height, data }).toBitmap() }),
};

/** As in Electron, what is no picture makes an empty one. */
function decode(buffer: Buffer): Pixels {
  try {
    const isJpeg = buffer[0] === 0xff && buffer[1] === 0xd8;
    const { width, height, data } = isJpeg ? jpeg.decode(buffer) : PNG.sync.read(buffer);
    return { width, height, data };
  } catch {
    return EMPTY;
  }
}

/** Each new pixel is the mean of those that it covers. */
function averaged({ width, height, data }: Pixels, newWidth: number, newHeight: number): Pixels {
  const result = Buffer.alloc(newWidth * newHeight * 4);
  for (let y = 0; y < newHeight; y += 1) {
    const [top, bottom] = covered(y, newHeight, height);
    for (let x = 0; x < newWidth; x += 1) {
      const [left, right] = covered(x, newWidth, width);
      const count = (bottom - top) * (right - left);
      for (let channel = 0; channel < 4; channel += 1) {
        let sum = 0;
        for (let row = top; row < bottom; row += 1) {
          for (let column = left; column < right; column += 1) sum += data[(row * width + column) * 4 + channel] ?? 0;
        }
        result[(y * newWidth + x) * 4 + channel] = Math.round(sum / count);
      }
    }
  }
  return { width: newWidth, height: newHeight, data: result };
}

function covered(index: number, newLength: number, length: number): [from: number, to: number] {
  const from = Math.floor((index * length) / newLength);
  return [from, Math.max(from + 1, Math.floor(((index + 1) * length) / newLength))];
}
