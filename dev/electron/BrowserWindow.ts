import { EventEmitter } from "node:events";
import { app } from "./App.ts";
import type { OpenedPage } from "./chromium/Page.ts";
import { haveDisplay } from "./chromium/program.ts";
import { Frame } from "./Frame.ts";
import type { Like } from "./like.ts";
import { openWindows } from "./openWindows.ts";
import { preventable } from "./preventable.ts";
import { screen } from "./screen.ts";
import { WebContents } from "./WebContents.ts";
import { centered, colorOf, definedOf, firstState, type OwnState, type WindowState } from "./windowState.ts";

let lastId = 0;
/** From the back to the front. */
const stack: BrowserWindow[] = [];

export class BrowserWindow extends EventEmitter implements Like<Electron.BrowserWindow, BrowserWindow, "webContents"> {
  static getAllWindows(): BrowserWindow[] {
    return [...openWindows] as BrowserWindow[];
  }

  static getFocusedWindow(): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.isFocused()) ?? null;
  }

  static fromWebContents(contents: WebContents): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.webContents === contents) ?? null;
  }

  static fromId(id: number): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.id === id) ?? null;
  }

  /** From the back to the front. */
  static stacked(): readonly BrowserWindow[] {
    return stack.toSorted((a, b) => Number(a.isAlwaysOnTop()) - Number(b.isAlwaysOnTop()));
  }

  readonly id: number;
  readonly webContents: WebContents;
  readonly state: OwnState;
  /** For pictures and tests: the first page it showed, or "main" for the window of the web app. */
  name = "";
  #destroyed = false;
  #normal: Electron.Rectangle;
  #least: [number, number];

  constructor(options: Electron.BrowserWindowConstructorOptions = {}, popup?: OpenedPage) {
    super();
    lastId += 1;
    this.id = lastId;
    this.webContents = new WebContents(options.webPreferences ?? {}, popup);
    this.state = firstState(this.id, options, app.name);
    this.#normal = this.state.bounds;
    this.#least = [options.minWidth ?? 0, options.minHeight ?? 0];
    openWindows.add(this);
    stack.push(this);
    this.webContents.resize(this.#normal.width, this.#normal.height);
    this.setBackgroundColor(options.transparent ? "#00000000" : (options.backgroundColor ?? "#ffffff"));
    this.#followPage();
    if (haveDisplay) this.#openFrame();
    app.emit("browser-window-created", preventable({}), this);
    if (options.show !== false) this.show();
  }

  /** A window keeps the name that its first page gave it. */
  nameAfter(url: string): void {
    const page = /^app:\/\/pages\/(\w+)/.exec(url)?.[1] ?? "main";
    const taken = stack.filter(({ name }) => name.replace(/-\d+$/, "") === page).length;
    this.name ||= taken === 0 ? page : `${page}-${taken + 1}`;
  }

  loadURL(url: string): Promise<void> {
    this.nameAfter(url);
    return this.webContents.loadURL(url);
  }

  reload(): void {
    this.webContents.reload();
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    this.moveTop();
    if (this.state.visible && !this.state.minimized) return;
    this.state.minimized = false;
    this.state.visible = true;
    this.emit("show");
  }

  hide(): void {
    if (!this.state.visible) return;
    this.blur();
    this.state.visible = false;
    this.emit("hide");
  }

  focus(): void {
    if (this.state.focused || !this.state.focusable || !this.isVisible()) return;
    BrowserWindow.getFocusedWindow()?.blur();
    this.moveTop();
    this.state.focused = true;
    this.webContents.focus();
    this.emit("focus");
    app.emit("browser-window-focus", preventable({}), this);
  }

  blur(): void {
    if (!this.state.focused) return;
    this.state.focused = false;
    this.webContents.blur();
    this.emit("blur");
    app.emit("browser-window-blur", preventable({}), this);
  }

  minimize(): void {
    if (this.state.minimized) return;
    this.blur();
    this.state.visible = true;
    this.state.minimized = true;
    this.emit("minimize");
  }

  restore(): void {
    if (this.state.minimized) {
      this.state.minimized = false;
      this.emit("restore");
      this.focus();
    } else {
      this.unmaximize();
    }
  }

  maximize(): void {
    if (!this.state.visible) this.show();
    if (this.state.maximized) return;
    this.state.maximized = true;
    this.#place(screen.getDisplayMatching(this.#normal).workArea);
    this.emit("maximize");
  }

  unmaximize(): void {
    if (!this.state.maximized) return;
    this.state.maximized = false;
    this.#place(this.#normal);
    this.emit("unmaximize");
  }

  moveTop(): void {
    stack.splice(stack.indexOf(this), 1);
    stack.push(this);
  }

  /** Asks the listeners, then the page; both may refuse. */
  close(): void {
    if (this.#destroyed) return;
    const event = preventable({});
    this.emit("close", event);
    if (event.defaultPrevented) app.stay();
    else this.webContents.page.ask("Page.close").catch(() => this.destroy());
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.webContents.close();
    this.#closed();
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  isVisible(): boolean {
    return this.state.visible && !this.state.minimized;
  }

  isFocused(): boolean {
    return this.state.focused;
  }

  isMinimized(): boolean {
    return this.state.minimized;
  }

  isMaximized(): boolean {
    return this.state.maximized;
  }

  isFullScreen(): boolean {
    return false;
  }

  getBounds(): Electron.Rectangle {
    return { ...this.state.bounds };
  }

  getNormalBounds(): Electron.Rectangle {
    return { ...this.#normal };
  }

  getContentBounds(): Electron.Rectangle {
    return this.getBounds();
  }

  getSize(): number[] {
    const { width, height } = this.state.bounds;
    return [width, height];
  }

  getContentSize(): number[] {
    return this.getSize();
  }

  getPosition(): number[] {
    const { x, y } = this.state.bounds;
    return [x, y];
  }

  setBounds(bounds: Partial<Electron.Rectangle>): void {
    this.#normal = { ...this.state.bounds, ...definedOf(bounds) };
    this.state.maximized = false;
    this.#place(this.#normal);
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  setContentSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y });
  }

  setMinimumSize(width: number, height: number): void {
    this.#least = [width, height];
  }

  center(): void {
    this.setBounds(centered(this.state.bounds.width, this.state.bounds.height));
  }

  getTitle(): string {
    return this.state.title;
  }

  setTitle(title: string): void {
    this.state.title = title;
  }

  setAlwaysOnTop(flag: boolean, level = "floating"): void {
    const changed = this.isAlwaysOnTop() !== flag;
    this.state.onTop = flag ? level : null;
    if (changed) this.emit("always-on-top-changed", preventable({}), flag);
  }

  isAlwaysOnTop(): boolean {
    return this.state.onTop !== null;
  }

  setIgnoreMouseEvents(ignore: boolean): void {
    this.state.clickThrough = ignore;
  }

  setContentProtection(enable: boolean): void {
    this.state.hiddenFromCapture = enable;
  }

  setFocusable(focusable: boolean): void {
    this.state.focusable = focusable;
    if (!focusable) this.blur();
  }

  isFocusable(): boolean {
    return this.state.focusable;
  }

  setSkipTaskbar(skip: boolean): void {
    this.state.inTaskbar = !skip;
  }

  setOpacity(opacity: number): void {
    this.state.opacity = Math.min(1, Math.max(0, opacity));
  }

  getOpacity(): number {
    return this.state.opacity;
  }

  setBackgroundColor(color: string): void {
    this.webContents.setGround(colorOf(color));
  }

  getNativeWindowHandle(): Buffer {
    const handle = Buffer.alloc(8);
    handle.writeUInt32LE(this.id);
    return handle;
  }

  getMediaSourceId(): string {
    return `window:${this.id}:0`;
  }

  setMenu(): void {}

  removeMenu(): void {}

  setAutoHideMenuBar(): void {}

  setMenuBarVisibility(): void {}

  setResizable(): void {}

  setVisibleOnAllWorkspaces(): void {}

  currentState(): WindowState {
    const { webContents: page, name } = this;
    return { ...this.state, name, url: page.getURL(), targetId: page.targetId };
  }

  #place(bounds: Electron.Rectangle): void {
    const before = this.state.bounds;
    const [leastWidth, leastHeight] = this.#least;
    const next = {
      x: Math.round(bounds.x),
      y: Math.round(bounds.y),
      width: Math.max(leastWidth, Math.round(bounds.width)),
      height: Math.max(leastHeight, Math.round(bounds.height)),
    };
    this.state.bounds = next;
    if (next.x !== before.x || next.y !== before.y) {
      this.emit("move");
      this.emit("moved");
    }
    if (next.width === before.width && next.height === before.height) return;
    this.webContents.resize(next.width, next.height);
    this.emit("resize");
    this.emit("resized");
  }

  #openFrame(): void {
    const frame = new Frame(this.webContents.page);
    const follow = () => {
      // A window may close while it is still taking its place.
      frame.follow(this.state).catch(() => {});
    };
    for (const change of ["show", "hide", "minimize", "restore", "maximize", "unmaximize", "move", "resize"]) {
      this.on(change, follow);
    }
    this.on("focus", () => frame.toFront());
    follow();
  }

  #followPage(): void {
    const page = this.webContents;
    page.once("destroyed", () => this.#closed());
    // A person works in the window that has the focus.
    page.prependListener("input", () => this.focus());
    page.once("dom-ready", () => this.emit("ready-to-show"));
    page.on("page-title-updated", (event: Electron.Event, title: string) => {
      this.emit("page-title-updated", event, title, true);
      if (!event.defaultPrevented) this.setTitle(title);
    });
  }

  #closed(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    openWindows.delete(this);
    stack.splice(stack.indexOf(this), 1);
    this.webContents.markDestroyed();
    this.emit("closed");
    app.windowClosed();
  }
}
