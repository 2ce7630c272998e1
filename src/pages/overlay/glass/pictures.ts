// Taking a picture in: whether it is one, decoding it, and whether it shows anything.
import { bitmapLooksBlank, blankProbeSize } from "../../../shared/chrome/blankFrame.ts";
import type { Rect } from "../../../shared/chrome/chromeGeometry.ts";

export type Pen = CanvasRenderingContext2D;

/** A picture's address goes into the styles, so nothing else may stand in it. */
const PICTURE = /^data:image\/(jpeg|png);base64,[A-Za-z0-9+/=]+$/;

export function isPicture(dataUrl: unknown): dataUrl is string {
  return typeof dataUrl === "string" && PICTURE.test(dataUrl);
}

export function isPlace(rect: Rect | undefined): rect is Rect {
  return (
    !!rect && [rect.x, rect.y, rect.width, rect.height].every(Number.isFinite) && rect.width > 0 && rect.height > 0
  );
}

/** Null for one that is broken. */
export async function decodePicture(url: string): Promise<HTMLImageElement | null> {
  const image = Object.assign(new Image(), { src: url });
  return image.decode().then(
    () => image,
    () => null,
  );
}

export function imageLooksBlank(image: HTMLImageElement): boolean {
  const { width, height } = blankProbeSize(image.width, image.height);
  return bitmapLooksBlank(
    readPixels(image, { x: 0, y: 0, width: image.width, height: image.height }, width, height),
    width,
    height,
  );
}

const probe = newCanvas(1, 1);

/** A part of a picture, reduced to so many pixels of four bytes each. */
export function readPixels(picture: CanvasImageSource, part: Rect, width: number, height: number): Uint8ClampedArray {
  Object.assign(probe.canvas, { width, height });
  probe.imageSmoothingQuality = "high";
  probe.drawImage(picture, part.x, part.y, part.width, part.height, 0, 0, width, height);
  return probe.getImageData(0, 0, width, height).data;
}

/** Every canvas here is read back, so none belongs on the graphics card. */
export function newCanvas(width: number, height: number): Pen {
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(width));
  canvas.height = Math.max(1, Math.round(height));
  return canvas.getContext("2d", { willReadFrequently: true }) as Pen;
}
