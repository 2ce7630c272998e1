import { screen } from "./screen.ts";

/** What only Windows itself would act on is kept, so that a test can look at it. */
export interface WindowState {
  id: number;
  name: string;
  title: string;
  url: string;
  /** How test tools find its page. */
  targetId: string;
  bounds: Electron.Rectangle;
  visible: boolean;
  focused: boolean;
  minimized: boolean;
  maximized: boolean;
  /** The level, or null while the window isn't kept on top. */
  onTop: string | null;
  clickThrough: boolean;
  /** Left out of screen captures. */
  hiddenFromCapture: boolean;
  focusable: boolean;
  inTaskbar: boolean;
  opacity: number;
  transparent: boolean;
}

/** What the window knows of itself; the rest its page knows. */
export type OwnState = Omit<WindowState, "name" | "url" | "targetId">;

export function firstState(id: number, options: Electron.BrowserWindowConstructorOptions, name: string): OwnState {
  const { width = 800, height = 600, x, y } = options;
  return {
    id,
    title: options.title ?? name,
    bounds: { ...centered(width, height), ...definedOf({ x, y }), width, height },
    visible: false,
    focused: false,
    minimized: false,
    maximized: false,
    onTop: options.alwaysOnTop ? "floating" : null,
    clickThrough: false,
    hiddenFromCapture: false,
    focusable: options.focusable !== false,
    inTaskbar: options.skipTaskbar !== true,
    opacity: options.opacity ?? 1,
    transparent: options.transparent === true,
  };
}

/** The place of a window that nobody has placed. */
export function centered(width: number, height: number): { x: number; y: number } {
  const { workArea } = screen.getPrimaryDisplay();
  return {
    x: Math.round(workArea.x + (workArea.width - width) / 2),
    y: Math.round(workArea.y + (workArea.height - height) / 2),
  };
}

export function definedOf<T extends object>(values: T): { [K in keyof T]: NonNullable<T[K]> } {
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as never;
}

/** Electron writes the alpha of "#AARRGGBB" first. */
export function colorOf(color: string): { r: number; g: number; b: number; a: number } {
  const digits = /^#([0-9a-f]{8}|[0-9a-f]{6})$/i.exec(color)?.[1] ?? "ffffff";
  const [a = 255, r = 255, g = 255, b = 255] = Buffer.from(digits.padStart(8, "f"), "hex");
  return { r, g, b, a: a / 255 };
}
