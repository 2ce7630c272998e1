import type { Like } from "../like.ts";

/** One display of the workstation, in the units that programs use. */
export interface DisplayFacts {
  bounds: Electron.Rectangle;
  workArea?: Electron.Rectangle;
  scaleFactor?: number;
}

/** The displays of a workstation that a test, or nobody, has described; the first is the primary one. */
class Screen implements Like<Electron.Screen, Screen> {
  cursor: Electron.Point = { x: 0, y: 0 };
  #displays = [describe({ bounds: { x: 0, y: 0, width: 1920, height: 1080 } }, 0)];

  arrange(displays: DisplayFacts[]): void {
    this.#displays = displays.map(describe);
  }

  getAllDisplays(): Electron.Display[] {
    return this.#displays;
  }

  getPrimaryDisplay(): Electron.Display {
    return this.#displays[0] as Electron.Display;
  }

  getCursorScreenPoint(): Electron.Point {
    return { ...this.cursor };
  }

  getDisplayNearestPoint({ x, y }: Electron.Point): Electron.Display {
    return this.#best(({ bounds }) => {
      const aside = Math.max(bounds.x - x, 0, x - bounds.x - bounds.width + 1);
      const below = Math.max(bounds.y - y, 0, y - bounds.y - bounds.height + 1);
      return -Math.hypot(aside, below);
    });
  }

  getDisplayMatching(rectangle: Electron.Rectangle): Electron.Display {
    return this.#best(({ bounds }) => overlap(bounds, rectangle));
  }

  dipToScreenPoint(point: Electron.Point): Electron.Point {
    const { bounds, nativeOrigin, scaleFactor } = this.getDisplayNearestPoint(point);
    return {
      x: Math.round(nativeOrigin.x + (point.x - bounds.x) * scaleFactor),
      y: Math.round(nativeOrigin.y + (point.y - bounds.y) * scaleFactor),
    };
  }

  dipToScreenRect(_window: unknown, rectangle: Electron.Rectangle): Electron.Rectangle {
    const { bounds, nativeOrigin, scaleFactor } = this.getDisplayMatching(rectangle);
    return {
      x: Math.round(nativeOrigin.x + (rectangle.x - bounds.x) * scaleFactor),
      y: Math.round(nativeOrigin.y + (rectangle.y - bounds.y) * scaleFactor),
      width: Math.round(rectangle.width * scaleFactor),
      height: Math.round(rectangle.height * scaleFactor),
    };
  }

  screenToDipRect(_window: unknown, pixels: Electron.Rectangle): Electron.Rectangle {
    const { bounds, nativeOrigin, scaleFactor } = this.#best(({ nativeOrigin: corner, size, scaleFactor: scale }) =>
      overlap({ ...corner, width: size.width * scale, height: size.height * scale }, pixels),
    );
    return {
      x: Math.round(bounds.x + (pixels.x - nativeOrigin.x) / scaleFactor),
      y: Math.round(bounds.y + (pixels.y - nativeOrigin.y) / scaleFactor),
      width: Math.round(pixels.width / scaleFactor),
      height: Math.round(pixels.height / scaleFactor),
    };
  }

  #best(score: (display: Electron.Display) => number): Electron.Display {
    return this.#displays.reduce((best, display) => (score(display) > score(best) ? display : best));
  }
}

function describe({ bounds, workArea, scaleFactor = 1 }: DisplayFacts, index: number): Electron.Display {
  const facts: Partial<Electron.Display> = {
    id: index + 1,
    bounds,
    size: { width: bounds.width, height: bounds.height },
    workArea: workArea ?? { ...bounds, height: bounds.height - 40 },
    scaleFactor,
    nativeOrigin: { x: Math.round(bounds.x * scaleFactor), y: Math.round(bounds.y * scaleFactor) },
  };
  return facts as Electron.Display;
}

function overlap(a: Electron.Rectangle, b: Electron.Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return width > 0 && height > 0 ? width * height : 0;
}

export const screen = new Screen();
