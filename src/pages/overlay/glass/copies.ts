// Pictures made from a frame, each once: one that fills the window, and blurred ones.
import type { Rect } from "../../../shared/chrome/chromeGeometry.ts";
import { coversWindow, fillPlan } from "./fillRules.ts";
import { type BackdropFrame, type BlurCopies, held, placeOf, windowSize } from "./frames.ts";
import { newCanvas, type Pen } from "./pictures.ts";

/** The frame itself where it needs no filling, or can have none. */
export function filledFrame(frame: BackdropFrame): BackdropFrame {
  const [size, place] = [windowSize(), placeOf(frame)];
  const ground = held.ground && held.ground !== frame && coversWindow(placeOf(held.ground), size) ? held.ground : null;
  const plan = fillPlan(place, size, ground !== null);
  if (!plan) return frame;
  const key = `${size.width}x${size.height} ${ground ? held.groundsSoFar : ""}`;
  if (frame.filled?.key === key) return frame.filled.frame;

  // Never more pixels than the frame has.
  const scale = Math.min(1, frame.drawable.width / place.width);
  const pen = newCanvas(size.width * scale, size.height * scale);
  const scaled = ({ x, y, width, height }: Rect) => ({
    x: x * scale,
    y: y * scale,
    width: width * scale,
    height: height * scale,
  });
  if (ground) draw(pen, ground.drawable, scaled(placeOf(ground)));
  else smearEdges(pen, frame.drawable, scaled(place));
  draw(pen, frame.drawable, scaled(place));
  const url = pen.canvas.toDataURL("image/jpeg", 0.85);
  const { seed, live } = frame;
  frame.filled = { key, frame: { url, rect: { x: 0, y: 0, ...size }, drawable: pen.canvas, seed, live } };
  return frame.filled.frame;
}

export function blurCopies(frame: BackdropFrame): BlurCopies {
  frame.copies ??= { soft: blurCopy(frame, 0.5, 2.5), strong: blurCopy(frame, 0.25, 12) };
  return frame.copies;
}

function blurCopy({ drawable, rect }: BackdropFrame, scale: number, px: number): string {
  const pen = newCanvas(rect.width * scale, rect.height * scale);
  const { width, height } = pen.canvas;
  // A blur draws in what lies beyond the edges, and that mustn't be black.
  const pad = Math.ceil(3 * px * scale) + 1;
  const padded = newCanvas(width + 2 * pad, height + 2 * pad);
  smearEdges(padded, drawable, { x: pad, y: pad, width, height });
  draw(padded, drawable, { x: pad, y: pad, width, height });
  pen.filter = `blur(${px * scale}px)`;
  pen.drawImage(padded.canvas, -pad, -pad);
  return pen.canvas.toDataURL("image/jpeg", 0.82);
}

/** Stretches the outermost pixels of a picture that lies there to the edges of the canvas. */
function smearEdges(pen: Pen, picture: BackdropFrame["drawable"], at: Rect): void {
  const bands = (pixels: number, from: number, length: number, limit: number) =>
    [
      [0, 1, 0, Math.ceil(from)],
      [0, pixels, Math.floor(from), Math.ceil(length) + 1],
      [pixels - 1, 1, Math.floor(from + length), limit - Math.floor(from + length)],
    ] as const;
  for (const [column, [sx, sw, x, width]] of bands(picture.width, at.x, at.width, pen.canvas.width).entries()) {
    for (const [row, [sy, sh, y, height]] of bands(picture.height, at.y, at.height, pen.canvas.height).entries()) {
      const isPicture = column === 1 && row === 1;
      if (!isPicture && width > 0 && height > 0) pen.drawImage(picture, sx, sy, sw, sh, x, y, width, height);
    }
  }
}

function draw(pen: Pen, picture: BackdropFrame["drawable"], { x, y, width, height }: Rect): void {
  pen.drawImage(picture, x, y, width, height);
}
