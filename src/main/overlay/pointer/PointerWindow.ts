import { type BrowserWindow, type Rectangle, screen } from "electron";
import { openWindow, showOwnPage } from "../../webApp/programWindow.ts";
import { setWindowBounds } from "../window/bounds.ts";
import { OVER_SCREEN } from "../window/overScreen.ts";
import { OVERLAY_TOP_LEVEL } from "../window/stacking/aboveTaskbar.ts";
import {
  arrowWindowBounds,
  cursorMoved,
  type PointerGeometry,
  type RingLook,
  type RingMode,
  rendererApplyScript,
} from "./pointerRules.ts";

interface Owner {
  /** The page is there, also anew after a reload, and knows nothing yet. */
  onPainted(): void;
  /** The window has closed, or has lost its page. */
  onLost(): void;
}

/** The small clear window that the agent's pointer is drawn in, wherever the mouse is. */
export class PointerWindow {
  readonly window: BrowserWindow;
  #geometry: PointerGeometry;
  #placed = false;
  /** On a display of another scale Windows resizes the window once more, so it is placed once more. */
  #settlePending = false;
  #painted = false;
  #wish: { mode: RingMode; look: RingLook } | null = null;
  #told = "";

  constructor(scale: number, { onPainted, onLost }: Owner) {
    this.#geometry = arrowWindowBounds({ x: 0, y: 0 }, scale, 1);
    const { width, height } = this.#geometry;
    const window = openWindow(
      "pointer",
      {
        ...OVER_SCREEN,
        width,
        height,
        title: "Corvane agent pointer",
        movable: false,
        hasShadow: false,
        webPreferences: { backgroundThrottling: false, devTools: false },
      },
      null,
    );
    this.window = window;
    window.setAlwaysOnTop(true, OVERLAY_TOP_LEVEL);
    window.setMenuBarVisibility(false);
    window.on("page-title-updated", (event) => event.preventDefault());
    const painted = () => {
      this.#painted = true;
      this.#told = "";
      onPainted();
    };
    window.once("ready-to-show", painted);
    window.webContents.on("did-finish-load", painted);
    window.webContents.on("render-process-gone", onLost);
    window.once("closed", onLost);
    showOwnPage(window, "pointer");
  }

  /** Whether a person can see it. */
  get isShown(): boolean {
    return this.#painted && this.window.isVisible();
  }

  /** Shows the pointer that way, as soon as its page is there. */
  show(mode: RingMode, look: RingLook): void {
    this.#wish = { mode, look };
    this.#tellPage();
    if (!this.#painted || this.window.isVisible()) return;
    this.window.showInactive();
    this.window.setIgnoreMouseEvents(true);
  }

  /** Goes to where the mouse is. */
  follow(): void {
    const at = screen.getCursorScreenPoint();
    const last = this.#geometry;
    const moved = cursorMoved({ x: last.x + last.tipX, y: last.y + last.tipY }, at);
    if (this.#placed && !moved && !this.#settlePending) return;
    this.#geometry = arrowWindowBounds(at, last.scale, screen.getDisplayNearestPoint(at).scaleFactor || 1);
    this.#settlePending = !this.#placed || this.#geometry.dpi !== last.dpi;
    this.#placed = true;
    this.#place(this.#geometry);
    this.#tellPage();
  }

  /** The shell counts a window's bounds in the scale of the display that it is still on. */
  #place({ x, y, width, height }: Rectangle): void {
    const { window } = this;
    const wanted = { x, y, width, height };
    const bounds = screen.screenToDipRect
      ? screen.screenToDipRect(window, screen.dipToScreenRect(null, wanted))
      : wanted;
    const now = window.getBounds();
    if (now.width === bounds.width && now.height === bounds.height) window.setBounds(bounds);
    else setWindowBounds(window, bounds);
  }

  #tellPage(): void {
    if (!this.#painted || !this.#wish) return;
    const script = rendererApplyScript(this.#wish.mode, this.#geometry, this.#wish.look);
    if (script === this.#told) return;
    this.#told = script;
    this.window.webContents.executeJavaScript(script).catch(() => {});
  }
}
