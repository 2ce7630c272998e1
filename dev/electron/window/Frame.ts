import { browser } from "../chromium/browser.ts";
import type { Page } from "../chromium/Page.ts";
import type { WindowState } from "./windowState.ts";

/** The real window that shows a page, where there is a display. */
export class Frame {
  #page: Page;
  #last = "";

  constructor(page: Page) {
    this.#page = page;
  }

  /** Makes the window stand as it should. It may close while it is still taking its place. */
  follow(state: WindowState): void {
    this.#place(state).catch(() => {});
  }

  toFront(): void {
    this.#page.tell("Page.bringToFront");
  }

  async #place({ bounds, visible, minimized, maximized, transparent }: WindowState): Promise<void> {
    // Chromium can't open a window that shows what lies behind it: such a one would only cover the screen.
    const hidden = !visible || minimized || transparent;
    const windowState = hidden ? "minimized" : maximized ? "maximized" : "normal";
    const next = JSON.stringify([bounds, windowState]);
    if (next === this.#last) return;
    this.#last = next;
    const { targetId } = await this.#page.opened;
    const { line } = browser();
    const { windowId } = await line.send("Browser.getWindowForTarget", { targetId });
    await line.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
    if (windowState !== "maximized") {
      await line.send("Browser.setWindowBounds", { windowId, bounds: { left: bounds.x, top: bounds.y } });
      await line.send("Browser.setContentsSize", { windowId, width: bounds.width, height: bounds.height });
    }
    if (windowState !== "normal") await line.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  }
}
