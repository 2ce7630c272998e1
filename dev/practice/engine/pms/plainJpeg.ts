import jpeg from "jpeg-js";

/** A small picture of one grey, from 0 for black to 255 for white. */
export function plainJpeg(grey: number): Buffer {
  const [width, height] = [64, 36];
  return jpeg.encode({ width, height, data: Buffer.alloc(width * height * 4, grey) }).data;
}
