import { app } from "./App.ts";
import { BrowserWindow } from "./BrowserWindow.ts";
import type { Input, Key } from "./PageMessages.ts";
import type { WebContents } from "./WebContents.ts";

type Options = Electron.MenuItemConstructorOptions;
type Role = NonNullable<Options["role"]>;

const ROLES: Partial<Record<Role, { label: string; accelerator?: string; run?: (page: WebContents) => void }>> = {
  reload: { label: "Reload", accelerator: "CommandOrControl+R", run: (page) => page.reload() },
  forceReload: {
    label: "Force Reload",
    accelerator: "CommandOrControl+Shift+R",
    run: (page) => page.reloadIgnoringCache(),
  },
  resetZoom: { label: "Actual Size", accelerator: "CommandOrControl+0", run: (page) => page.setZoomLevel(0) },
  zoomIn: {
    label: "Zoom In",
    accelerator: "CommandOrControl+Plus",
    run: (page) => page.setZoomLevel(page.getZoomLevel() + 0.5),
  },
  zoomOut: {
    label: "Zoom Out",
    accelerator: "CommandOrControl+-",
    run: (page) => page.setZoomLevel(page.getZoomLevel() - 0.5),
  },
  quit: { label: "Quit", accelerator: "CommandOrControl+Q", run: () => app.quit() },
  close: {
    label: "Close Window",
    accelerator: "CommandOrControl+W",
    run: (page) => BrowserWindow.fromWebContents(page)?.close(),
  },
  minimize: { label: "Minimize", run: (page) => BrowserWindow.fromWebContents(page)?.minimize() },
  editMenu: { label: "Edit" },
};

export class MenuItem implements Pick<Electron.MenuItem, "label" | "visible" | "enabled" | "checked"> {
  label: string;
  visible: boolean;
  enabled: boolean;
  checked: boolean;
  readonly accelerator: string | undefined;
  readonly role: Options["role"];
  readonly type: Options["type"];
  readonly submenu: Menu | undefined;
  #click: Options["click"];

  constructor(options: Options) {
    const role = options.role && ROLES[options.role];
    this.label = options.label ?? role?.label ?? "";
    this.visible = options.visible !== false;
    this.enabled = options.enabled !== false;
    this.checked = options.checked === true;
    this.accelerator = options.accelerator ?? role?.accelerator;
    this.role = options.role;
    this.type = options.type ?? (options.submenu ? "submenu" : "normal");
    this.submenu = Array.isArray(options.submenu)
      ? Menu.buildFromTemplate(options.submenu)
      : (options.submenu as Menu | undefined);
    this.#click = options.click;
  }

  click(): void {
    if (!this.enabled) return;
    const window = BrowserWindow.getFocusedWindow() ?? undefined;
    if (this.role) {
      if (window) ROLES[this.role]?.run?.(window.webContents);
      else if (this.role === "quit") app.quit();
    } else {
      if (this.type === "checkbox") this.checked = !this.checked;
      this.#click?.(this as unknown as Electron.MenuItem, window as unknown as Electron.BrowserWindow, {});
    }
  }
}

let applicationMenu: Menu | null = null;

app.on("web-contents-created", (_, page: WebContents) => {
  page.on("input", (input: Input) => {
    if (input.kind !== "key") return;
    const item = applicationMenu?.all().find(({ accelerator }) => accelerator && isPressed(accelerator, input));
    item?.click();
  });
});

export class Menu implements Pick<Electron.Menu, "popup"> {
  static buildFromTemplate(template: Options[]): Menu {
    const menu = new Menu();
    for (const options of template) menu.append(options instanceof MenuItem ? options : new MenuItem(options));
    return menu;
  }

  static setApplicationMenu(menu: Menu | null): void {
    applicationMenu = menu;
  }

  static getApplicationMenu(): Menu | null {
    return applicationMenu;
  }

  readonly items: MenuItem[] = [];

  append(item: MenuItem): void {
    this.items.push(item);
  }

  popup(): void {}

  /** Its items and those of its submenus. */
  all(): MenuItem[] {
    return this.items.flatMap((item) => [item, ...(item.submenu?.all() ?? [])]);
  }
}

const NAMED_KEYS: Record<string, string> = {
  Plus: "+",
  Space: " ",
  Left: "ArrowLeft",
  Right: "ArrowRight",
  Esc: "Escape",
};

function isPressed(accelerator: string, { key, code, control, shift, alt, meta }: Key): boolean {
  const parts = accelerator.split("+");
  const wanted = parts.pop() ?? "";
  const holds = (...names: string[]) => parts.some((part) => names.includes(part));
  return (
    control === holds("CommandOrControl", "CmdOrCtrl", "Control", "Ctrl") &&
    alt === holds("Alt", "Option") &&
    meta === holds("Super", "Meta") &&
    // A plus sign may itself need the shift key.
    (shift === holds("Shift") || wanted === "Plus") &&
    (key.toLowerCase() === (NAMED_KEYS[wanted] ?? wanted).toLowerCase() || code === `Key${wanted.toUpperCase()}`)
  );
}
