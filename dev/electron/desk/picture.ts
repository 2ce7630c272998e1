import { BrowserWindow } from "../BrowserWindow.ts";
import { browser } from "../chromium/browser.ts";
import { Page } from "../chromium/Page.ts";
import { screen } from "../screen.ts";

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
        return `<img src="data:image/png;base64,${picture}" style="position:absolute;${place}">`;
      }),
  );
  const page = new Page(browser().openPage());
  const { targetId } = await page.opened;
  try {
    page.tell("Runtime.runIfWaitingForDebugger");
    const { width, height } = bounds;
    page.tell("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });
    const html = `<body style="margin:0;overflow:hidden;background:#3a6ea5">${images.join("")}`;
    await page.ask("Runtime.evaluate", {
      expression: `document.write(${JSON.stringify(html)}); Promise.all([...document.images].map((image) => image.decode()))`,
      awaitPromise: true,
    });
    return await shoot(page);
  } finally {
    await browser().line.send("Target.closeTarget", { targetId });
  }
}

async function shoot(page: Page): Promise<Buffer> {
  const { data } = await page.ask("Page.captureScreenshot", { format: "png", optimizeForSpeed: true });
  return Buffer.from(data, "base64");
}
