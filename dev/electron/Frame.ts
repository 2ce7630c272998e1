import { browser } from "./chromium/browser.ts";
import type { Page } from "./chromium/Page.ts";

export interface Standing {
  bounds: Electron.Rectangle;
  visible: boolean;
  minimized: boolean;
  maximized: boolean;
  transparent: boolean;
}

/** The real window that shows a page, where there is a display. */
export class Frame {
  #page: Page;
  #window: Promise<number>;
  #last = "";

  constructor(page: Page) {
    this.#page = page;
    this.#window = page.opened.then(async ({ targetId }) => {
      const { windowId } = await browser().line.send("Browser.getWindowForTarget", { targetId });
      return windowId;
    });
    this.#window.catch(() => {});
  }

  /** Makes the window stand as it should. */
  async follow({ bounds, visible, minimized, maximized, transparent }: Standing): Promise<void> {
    // Chromium can't open a window that shows what lies behind it: such a one would only cover the screen.
    const hidden = !visible || minimized || transparent;
    const windowState = hidden ? "minimized" : maximized ? "maximized" : "normal";
    const next = JSON.stringify([bounds, windowState]);
    if (next === this.#last) return;
    this.#last = next;
    const windowId = await this.#window;
    const { line } = browser();
    await line.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
    if (windowState !== "maximized") {
      await line.send("Browser.setWindowBounds", { windowId, bounds: { left: bounds.x, top: bounds.y } });
      await line.send("Browser.setContentsSize", { windowId, width: bounds.width, height: bounds.height });
    }
    if (windowState !== "normal") await line.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  }

  toFront(): void {
    this.#page.tell("Page.bringToFront");
  }
}
