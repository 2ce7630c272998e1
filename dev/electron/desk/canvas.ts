// Lays pictures over each other, on a canvas in a page that nobody sees.
import { browser } from "../chromium/browser.ts";
import type { Line } from "../chromium/Line.ts";

export interface Layer {
  url: string;
  rect: Electron.Rectangle;
}

interface Scene {
  /** From the back to the front. */
  layers: Layer[];
  /** The part of the screen that the picture shows. */
  area: Electron.Rectangle;
  size: Electron.Size;
  type: "image/png" | "image/jpeg";
}

const PICTURES_KEPT = 8;

/** On a busy machine a picture takes longer than a frame may, so it is kept until something changes. */
const kept = new Map<string, Promise<Buffer>>();
let page: Promise<Line> | undefined;

export function layOver(scene: Scene): Promise<Buffer> {
  const key = JSON.stringify(scene);
  const picture = kept.get(key) ?? draw(key);
  kept.delete(key);
  kept.set(key, picture);
  picture.catch(() => kept.delete(key));
  for (const oldest of [...kept.keys()].slice(0, -PICTURES_KEPT)) kept.delete(oldest);
  return picture;
}

export function svgLayer(svg: string, rect: Electron.Rectangle): Layer {
  return { url: `data:image/svg+xml,${encodeURIComponent(svg)}`, rect };
}

async function draw(scene: string): Promise<Buffer> {
  page ??= openHiddenPage();
  const asked = { expression: `(${paint})(${scene})`, awaitPromise: true, returnByValue: true };
  const { result, exceptionDetails } = await (await page).send("Runtime.evaluate", asked);
  if (exceptionDetails) throw new Error(`The screen can't be drawn: ${exceptionDetails.exception?.description}`);
  return Buffer.from(result.value, "base64");
}

async function openHiddenPage(): Promise<Line> {
  const { line, lineTo } = browser();
  const { targetId } = await line.send("Target.createTarget", { url: "about:blank", hidden: true, background: true });
  await line.send("Target.attachToTarget", { targetId, flatten: true });
  return lineTo(targetId);
}

/** Runs in that page. */
async function paint({ layers, area, size, type }: Scene): Promise<string> {
  const canvas = Object.assign(document.createElement("canvas"), { width: size.width, height: size.height });
  const pen = canvas.getContext("2d") as CanvasRenderingContext2D;
  pen.fillStyle = "#3a6ea5";
  pen.fillRect(0, 0, size.width, size.height);
  pen.scale(size.width / area.width, size.height / area.height);
  for (const { url, rect } of layers) {
    const image = Object.assign(new Image(), { src: url });
    await new Promise((onload, onerror) => Object.assign(image, { onload, onerror }));
    pen.drawImage(image, rect.x - area.x, rect.y - area.y, rect.width, rect.height);
  }
  return canvas.toDataURL(type, 0.8).split(",")[1] ?? "";
}
