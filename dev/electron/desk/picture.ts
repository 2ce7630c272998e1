import { existsSync, readFileSync } from "node:fs";
import { BrowserWindow } from "../BrowserWindow.ts";
import { browser } from "../chromium/browser.ts";
import { Page } from "../chromium/Page.ts";
import type { Protocol } from "../chromium/protocol.ts";

/** What shows behind the windows: a CSS color, or the path of a picture. */
export type Ground = string;

/** One window by itself. Without a ground, what a transparent window leaves free stays transparent. */
export async function windowPicture(window: BrowserWindow, ground?: Ground): Promise<Buffer> {
  const alone = await shoot(window.webContents.page);
  if (ground === undefined) return alone;
  const { width, height } = window.getBounds();
  return compose(width, height, ground, [{ picture: alone, x: 0, y: 0, width, height, opacity: 1 }]);
}

interface View {
  ground?: Ground;
  /** Smaller than the display, in the same proportions. */
  width?: number;
  /** As screen captures see it: without the windows that are protected from them. */
  captured?: boolean;
}

/** A display with every visible window in its place. */
export async function displayPicture({ bounds }: Electron.Display, view: View = {}): Promise<Buffer> {
  const { ground = "#3a6ea5", width = bounds.width, captured = false } = view;
  const visible = BrowserWindow.stacked().filter(
    (window) => window.isVisible() && !(captured && window.state.hiddenFromCapture),
  );
  const layers = await Promise.all(
    visible.map(async (window) => {
      const { x, y, ...size } = window.getBounds();
      return {
        ...size,
        x: x - bounds.x,
        y: y - bounds.y,
        opacity: window.getOpacity(),
        picture: await shoot(window.webContents.page),
      };
    }),
  );
  return compose(bounds.width, bounds.height, ground, layers, width / bounds.width);
}

interface Layer extends Electron.Rectangle {
  picture: Buffer;
  opacity: number;
}

async function shoot(page: Page, clip?: Protocol.Page.Viewport): Promise<Buffer> {
  const { data } = await page.ask("Page.captureScreenshot", { format: "png", optimizeForSpeed: true, clip });
  return Buffer.from(data, "base64");
}

/** A page that nobody sees lays the pictures over each other. */
async function compose(width: number, height: number, ground: Ground, layers: Layer[], scale = 1): Promise<Buffer> {
  const behind = existsSync(ground) ? `url(${dataUrl(readFileSync(ground))}) 0 0 / cover` : ground;
  const images = layers.map(
    ({ picture, opacity, ...at }) =>
      `<img src="${dataUrl(picture)}" style="position:absolute;left:${at.x}px;top:${at.y}px;width:${at.width}px;height:${at.height}px;opacity:${opacity}">`,
  );
  const page = new Page(browser().openPage({}));
  const { targetId } = await page.opened;
  try {
    page.tell("Runtime.runIfWaitingForDebugger");
    page.tell("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });
    const html = `<body style="margin:0;overflow:hidden;background:${behind}">${images.join("")}`;
    await page.ask("Runtime.evaluate", {
      expression: `document.write(${JSON.stringify(html)}); Promise.all([...document.images].map((image) => image.decode()))`,
      awaitPromise: true,
    });
    return await shoot(page, { x: 0, y: 0, width, height, scale });
  } finally {
    await browser().line.send("Target.closeTarget", { targetId });
  }
}

const dataUrl = (png: Buffer) => `data:image/png;base64,${png.toString("base64")}`;
