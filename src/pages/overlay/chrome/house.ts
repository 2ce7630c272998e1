/** How far the notch hangs from the top edge of the display, and the tab stands on the bottom one. */
export const HOUSE_DEPTH = 40;
/** Its glass is this much deeper and wider, and fades out over a margin. */
const GLASS = { depth: HOUSE_DEPTH + 44, side: 40, margin: 32 };
/** The path runs on past the display's edge, so that its soft outline is not thin there. */
const PAST_EDGE = 40;

const faceWidths = new WeakMap<HTMLElement, number>();

interface House {
  faceLeft: number;
  faceRight: number;
  /** The display edge it hangs from or stands on. */
  lineY: number;
  faceY: number;
}

export function shoulderWidth(depth: number): number {
  return Math.round((Math.abs(depth) * 40) / 18);
}

/** A straight face between two curved shoulders that run out into the display's edge. */
function housePath({ faceLeft, faceRight, lineY, faceY }: House): string {
  const shoulder = shoulderWidth(faceY - lineY);
  const [left, right] = [faceLeft - shoulder, faceRight + shoulder];
  const beyond = lineY - Math.sign(faceY - lineY) * PAST_EDGE;
  const at = (...values: number[]) => values.map((value) => Number(value.toFixed(1))).join(" ");
  return [
    `M${at(left, lineY)}`,
    `C${at(left + shoulder / 2, lineY, left + shoulder / 2, faceY, faceLeft, faceY)}`,
    `L${at(faceRight, faceY)}`,
    `C${at(right - shoulder / 2, faceY, right - shoulder / 2, lineY, right, lineY)}`,
    `L${at(right, beyond)}`,
    `L${at(left, beyond)}`,
    "Z",
  ].join("");
}

/** Draws the shape round a face of that width, centred on the display. A change of width glides there. */
export function drawHouse(piece: HTMLElement, faceWidth: number, faceY: number): void {
  const draw = (shapes: string, half: number, depth: number) => {
    const path = `path("${housePath({ faceLeft: -half, faceRight: half, lineY: 0, faceY: depth })}")`;
    for (const shape of piece.querySelectorAll<SVGElement>(shapes)) shape.style.setProperty("d", path);
  };
  draw("path:not(.glass-shape)", faceWidth / 2, faceY);
  draw(".glass-shape", faceWidth / 2 + GLASS.side, Math.sign(faceY) * GLASS.depth);
  faceWidths.set(piece, faceWidth);
  piece.style.setProperty("--span", `${glassExtent(faceWidth).reach}px`);
}

/** Undefined for a piece that was never drawn. */
export function faceWidthOf(piece: HTMLElement): number | undefined {
  return faceWidths.get(piece);
}

/** How far the glass round a face of that width goes: to each side of the display's centre, and in from its edge. */
export function glassExtent(faceWidth: number): { reach: number; depth: number } {
  const reach = faceWidth / 2 + GLASS.side + shoulderWidth(GLASS.depth) + GLASS.margin;
  return { reach, depth: GLASS.depth + GLASS.margin };
}
