import { BrowserWindow } from "../BrowserWindow.ts";
import { browser } from "../chromium/browser.ts";
import { Page } from "../chromium/Page.ts";
import { screen } from "../screen.ts";
import { TITLE_BAR, type WindowState } from "../windowState.ts";

const LOOKS = `
  body { margin: 0; overflow: hidden; background: #3a6ea5; font: 13px/${TITLE_BAR}px system-ui }
  .window, .frame, img { position: absolute }
  img { width: 100%; height: 100% }
  .frame { inset: -${TITLE_BAR}px 0 0; display: flex; justify-content: space-between; padding: 0 14px; white-space: nowrap;
    background: #f3f3f3; color: #767676; outline: 1px solid #8a8a8a; box-shadow: 0 6px 24px #0005 }
  .frame.focused { background: #dfe6ee; color: #111 }`;

/** One window by itself; what a transparent one leaves free stays transparent. */
export function windowPicture({ webContents }: BrowserWindow): Promise<Buffer> {
  return shoot(webContents.page);
}

/** The primary display with every visible window in its place. A page that nobody sees lays them over each other. */
export async function screenPicture(): Promise<Buffer> {
  const { bounds } = screen.getPrimaryDisplay();
  const images = await Promise.all(
    BrowserWindow.getAllWindows()
      .filter((window) => window.isVisible())
      .map(async (window) => {
        const { x, y, width, height } = window.getBounds();
        const picture = (await windowPicture(window)).toString("base64");
        const place = `left:${x - bounds.x}px;top:${y - bounds.y}px;width:${width}px;height:${height}px`;
        const page = `<img src="data:image/png;base64,${picture}">`;
        return `<div class="window" style="${place}">${frameOf(window.state)}${page}</div>`;
      }),
  );
  const page = new Page(browser().openPage());
  const { targetId } = await page.opened;
  try {
    page.tell("Runtime.runIfWaitingForDebugger");
    const { width, height } = bounds;
    page.tell("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });
    const html = `<style>${LOOKS}</style>${images.join("")}`;
    await page.ask("Runtime.evaluate", {
      expression: `document.write(${JSON.stringify(html)}); Promise.all([...document.images].map((image) => image.decode()))`,
      awaitPromise: true,
    });
    return await shoot(page);
  } finally {
    await browser().line.send("Target.closeTarget", { targetId });
  }
}

function frameOf({ framed, focused, title }: WindowState): string {
  if (!framed) return "";
  const text = title.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  return `<div class="frame${focused ? " focused" : ""}"><span>${text}</span><span>✕</span></div>`;
}

async function shoot(page: Page): Promise<Buffer> {
  const { data } = await page.ask("Page.captureScreenshot", { format: "png", optimizeForSpeed: true });
  return Buffer.from(data, "base64");
}
