import { app } from "../App.ts";
import { BrowserWindow } from "../window/BrowserWindow.ts";
import type { Input, Key } from "../window/PageMessages.ts";
import type { WebContents } from "../window/WebContents.ts";

type Options = Electron.MenuItemConstructorOptions;
type Item = Pick<Options, "label" | "accelerator" | "click">;

const ZOOM_STEP = 1.2 ** 0.5;

/** What Electron's own items do, and in which page. */
const ROLES: Partial<
  Record<NonNullable<Options["role"]>, { label: string; accelerator: string; run(page?: WebContents): void }>
> = {
  quit: { label: "Quit", accelerator: "CommandOrControl+Q", run: () => app.quit() },
  resetZoom: { label: "Actual Size", accelerator: "CommandOrControl+0", run: (page) => zoom(page, () => 1) },
  zoomIn: {
    label: "Zoom In",
    accelerator: "CommandOrControl+Plus",
    run: (page) => zoom(page, (now) => now * ZOOM_STEP),
  },
  zoomOut: {
    label: "Zoom Out",
    accelerator: "CommandOrControl+-",
    run: (page) => zoom(page, (now) => now / ZOOM_STEP),
  },
};

function zoom(page: WebContents | undefined, next: (now: number) => number): void {
  if (page) page.zoom = next(page.zoom);
}

export class Menu {
  static #ofProgram: Menu | null = null;

  static buildFromTemplate(template: Options[]): Menu {
    return new Menu(template);
  }

  static setApplicationMenu(menu: Menu): void {
    Menu.#ofProgram = menu;
  }

  /** Picks an item of the program's menu; whether there is such a one. */
  static pick(isMeant: (item: Item) => boolean): boolean {
    const item = Menu.#ofProgram?.items.find(isMeant);
    item?.click?.(undefined as never, undefined, {});
    return item !== undefined;
  }

  /** Those of submenus as well. */
  readonly items: Item[];

  constructor(template: Options[]) {
    this.items = template.flatMap(({ submenu, role, ...item }) => {
      const own = role && ROLES[role];
      const click = own && (() => own.run(BrowserWindow.getFocusedWindow()?.webContents));
      return [
        { label: own?.label, accelerator: own?.accelerator, click, ...item },
        ...(Array.isArray(submenu) ? new Menu(submenu).items : []),
      ];
    });
  }
}

app.on("web-contents-created", (_, page: WebContents) => {
  page.on("input", (input: Input) => {
    if (input.kind === "key")
      Menu.pick(({ accelerator }) => accelerator !== undefined && isPressed(accelerator, input));
  });
});

const NAMED_KEYS: Record<string, string> = { Plus: "+", Left: "ArrowLeft", Right: "ArrowRight" };

function isPressed(accelerator: string, { key, code, control, shift, alt }: Key): boolean {
  const parts = accelerator.split("+");
  const wanted = parts.pop() ?? "";
  return (
    control === parts.includes("CommandOrControl") &&
    alt === parts.includes("Alt") &&
    // A plus sign may itself need the shift key.
    (shift === parts.includes("Shift") || wanted === "Plus") &&
    (key.toLowerCase() === (NAMED_KEYS[wanted] ?? wanted).toLowerCase() || code === `Key${wanted.toUpperCase()}`)
  );
}
