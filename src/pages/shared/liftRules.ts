// Whether a decision's words stand on a light or a dark ground, and how strongly that ground must be lifted off the screen
// behind them for the words to be read (WCAG 2 contrast).

/** sRGB, 0 to 255. */
export type Colour = readonly [red: number, green: number, blue: number];
type Ground = "light" | "dark";

export interface HudGlass {
  ground: Ground;
  lift: number;
}

const INK: Record<Ground, Colour> = { light: [70, 38, 52], dark: [244, 240, 230] };
const VEIL: Record<Ground, Colour> = { light: [255, 255, 255], dark: [0, 0, 0] };
/** What wash and tint lay over the screen at their weakest and their strongest. */
const BASE_VEILS = [0.06, 0.15];
/** The full ink, and the lighter ones of small print. */
const INK_TESTS = [
  { strength: 1, contrast: 4.8 },
  { strength: 0.74, contrast: 3.2 },
  { strength: 0.65, contrast: 3.2 },
];
const LIFT_MAX = 0.9;
const WORST_PER_ROW = 3;

/** The ground changes only across a gap, and while it holds the lift only grows: a moving screen makes nothing flicker. */
export function nextHudGlass(rows: Colour[][], last: HudGlass | null): HudGlass {
  const next = glassForRows(rows, last?.ground ?? null);
  return next.ground === last?.ground ? { ...next, lift: Math.max(next.lift, last.lift) } : next;
}

export function relativeLuminance(colour: Colour): number {
  const [red = 0, green = 0, blue = 0] = colour.map((value) => {
    const part = value / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

export function contrastRatio(a: Colour, b: Colour): number {
  const lights = [relativeLuminance(a), relativeLuminance(b)];
  return (Math.max(...lights) + 0.05) / (Math.min(...lights) + 0.05);
}

export function glassForRows(rows: Colour[][], previous: Ground | null): HudGlass {
  const ground = groundForRows(rows, previous);
  return { ground, lift: liftForRows(rows, ground) };
}

function groundForRows(rows: Colour[][], previous: Ground | null): Ground {
  const lights = rows.flat().map(relativeLuminance);
  if (lights.length === 0) return previous ?? "light";
  const mean = lights.reduce((sum, light) => sum + light) / lights.length;
  if (previous === "dark") return mean > 0.24 ? "light" : "dark";
  return mean < (previous === "light" ? 0.14 : 0.18) ? "dark" : "light";
}

function liftForRows(rows: Colour[][], ground: Ground): number {
  const worstFirst = ground === "dark" ? -1 : 1;
  const worst = rows.flatMap((row) =>
    row.toSorted((a, b) => worstFirst * (relativeLuminance(a) - relativeLuminance(b))).slice(0, WORST_PER_ROW),
  );
  if (worst.length === 0) return LIFT_MAX;
  return Math.min(LIFT_MAX, Math.ceil(100 * Math.max(...worst.map((colour) => liftFor(colour, ground)))) / 100);
}

function liftFor(screen: Colour, ground: Ground): number {
  const veil = VEIL[ground];
  const passes = (lift: number) =>
    BASE_VEILS.every((base) => isReadable(mixColour(veil, mixColour(veil, screen, base), lift), ground));
  if (passes(0)) return 0;
  let [failing, passing] = [0, LIFT_MAX];
  for (let halving = 0; halving < 14; halving += 1) {
    const middle = (failing + passing) / 2;
    if (passes(middle)) passing = middle;
    else failing = middle;
  }
  return passing;
}

function isReadable(behind: Colour, ground: Ground): boolean {
  return INK_TESTS.every(
    ({ strength, contrast }) => contrastRatio(mixColour(INK[ground], behind, strength), behind) >= contrast,
  );
}

function mixColour(a: Colour, b: Colour, t: number): Colour {
  const mix = (channel: 0 | 1 | 2) => a[channel] * t + b[channel] * (1 - t);
  return [mix(0), mix(1), mix(2)];
}
