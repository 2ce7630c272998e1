import { screen } from "../workstation/screen.ts";

/** The height of the bar that the desk draws above a window with a frame. */
export const TITLE_BAR = 30;

/** How a window stands on the screen. What only Windows itself would act on is kept, so that a test can look at it. */
export interface WindowState {
  title: string;
  bounds: Electron.Rectangle;
  visible: boolean;
  focused: boolean;
  minimized: boolean;
  maximized: boolean;
  /** The level, or null while the window isn't kept on top. */
  onTop: string | null;
  clickThrough: boolean;
  /** Its page hears the pointer move, though clicks go through. */
  forwardsMoves: boolean;
  /** Clicks on it are lost, for good, though its page hears the pointer move. */
  losesClicks: boolean;
  /** Left out of screen captures. */
  hiddenFromCapture: boolean;
  focusable: boolean;
  transparent: boolean;
  /** Has a border and a title bar, which lie around its bounds here. */
  framed: boolean;
}

export function firstState(options: Electron.BrowserWindowConstructorOptions, title: string): WindowState {
  const { width = 800, height = 600 } = options;
  const { workArea } = screen.getPrimaryDisplay();
  return {
    title: options.title ?? title,
    bounds: {
      x: options.x ?? Math.round(workArea.x + (workArea.width - width) / 2),
      y: options.y ?? Math.round(workArea.y + (workArea.height - height) / 2),
      width,
      height,
    },
    visible: false,
    focused: false,
    minimized: false,
    maximized: false,
    onTop: options.alwaysOnTop ? "floating" : null,
    clickThrough: false,
    forwardsMoves: false,
    losesClicks: false,
    hiddenFromCapture: false,
    focusable: options.focusable !== false,
    transparent: options.transparent === true,
    framed: options.frame !== false,
  };
}
