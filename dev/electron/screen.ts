import { EventEmitter } from "node:events";
import type { Like } from "./like.ts";

/** One display of the workstation, in the units that programs use. */
export interface DisplayFacts {
  bounds: Electron.Rectangle;
  workArea?: Electron.Rectangle;
  scaleFactor?: number;
}

/** The displays of a workstation that a test, or nobody, has described; the first is the primary one. */
class Screen extends EventEmitter implements Like<Electron.Screen, Screen> {
  cursor: Electron.Point = { x: 0, y: 0 };
  #displays: Electron.Display[] = [];

  constructor() {
    super();
    this.arrange([{ bounds: { x: 0, y: 0, width: 1920, height: 1080 } }]);
  }

  arrange(displays: DisplayFacts[]): void {
    const before = this.#displays;
    this.#displays = displays.map(describe);
    for (const display of this.#displays) {
      const earlier = before.find(({ id }) => id === display.id);
      if (!earlier) this.emit("display-added", {}, display);
      else this.emit("display-metrics-changed", {}, display, ["bounds", "workArea", "scaleFactor"]);
    }
    for (const gone of before.slice(displays.length)) this.emit("display-removed", {}, gone);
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
    return toPixels(this.getDisplayNearestPoint(point), point);
  }

  screenToDipPoint(point: Electron.Point): Electron.Point {
    return toUnits(this.#showing(point), point);
  }

  dipToScreenRect(_window: unknown, { width, height, ...corner }: Electron.Rectangle): Electron.Rectangle {
    const display = this.getDisplayMatching({ width, height, ...corner });
    const scale = display.scaleFactor;
    return { ...toPixels(display, corner), width: Math.round(width * scale), height: Math.round(height * scale) };
  }

  screenToDipRect(_window: unknown, { width, height, ...corner }: Electron.Rectangle): Electron.Rectangle {
    const display = this.#showing({ x: corner.x + width / 2, y: corner.y + height / 2 });
    const scale = display.scaleFactor;
    return { ...toUnits(display, corner), width: Math.round(width / scale), height: Math.round(height / scale) };
  }

  /** The display that shows a point given in pixels. */
  #showing(pixel: Electron.Point): Electron.Display {
    return this.#best(({ nativeOrigin, size, scaleFactor }) => {
      const area = { ...nativeOrigin, width: size.width * scaleFactor, height: size.height * scaleFactor };
      return overlap(area, { ...pixel, width: 1, height: 1 });
    });
  }

  #best(score: (display: Electron.Display) => number): Electron.Display {
    return this.#displays.reduce((best, display) => (score(display) > score(best) ? display : best));
  }
}

function describe({ bounds, workArea, scaleFactor = 1 }: DisplayFacts, index: number): Electron.Display {
  const area = workArea ?? { ...bounds, height: bounds.height - 40 };
  return {
    id: index + 1,
    label: `Display ${index + 1}`,
    bounds,
    size: { width: bounds.width, height: bounds.height },
    workArea: area,
    workAreaSize: { width: area.width, height: area.height },
    scaleFactor,
    nativeOrigin: { x: Math.round(bounds.x * scaleFactor), y: Math.round(bounds.y * scaleFactor) },
    rotation: 0,
    colorDepth: 24,
    colorSpace: "",
    depthPerComponent: 8,
    detected: true,
    displayFrequency: 60,
    internal: false,
    maximumCursorSize: { width: 0, height: 0 },
    monochrome: false,
    accelerometerSupport: "unavailable",
    touchSupport: "unavailable",
  };
}

function toPixels({ bounds, nativeOrigin, scaleFactor }: Electron.Display, { x, y }: Electron.Point): Electron.Point {
  return {
    x: Math.round(nativeOrigin.x + (x - bounds.x) * scaleFactor),
    y: Math.round(nativeOrigin.y + (y - bounds.y) * scaleFactor),
  };
}

function toUnits({ bounds, nativeOrigin, scaleFactor }: Electron.Display, { x, y }: Electron.Point): Electron.Point {
  return {
    x: Math.round(bounds.x + (x - nativeOrigin.x) / scaleFactor),
    y: Math.round(bounds.y + (y - nativeOrigin.y) / scaleFactor),
  };
}

function overlap(a: Electron.Rectangle, b: Electron.Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return width > 0 && height > 0 ? width * height : 0;
}

export const screen = new Screen();
