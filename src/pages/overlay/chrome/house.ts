/** How far the notch hangs from the top edge of the display, and the tab stands on the bottom one. */
export const HOUSE_DEPTH = 40;
/** The path runs on past the display's edge, so that its soft outline is not thin there. */
const PAST_EDGE = 40;

export interface House {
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
export function housePath({ faceLeft, faceRight, lineY, faceY }: House): string {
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
  const path = `path("${housePath({ faceLeft: -faceWidth / 2, faceRight: faceWidth / 2, lineY: 0, faceY })}")`;
  for (const shape of piece.querySelectorAll("path")) shape.style.setProperty("d", path);
  piece.style.setProperty("--span", `${faceWidth / 2 + shoulderWidth(faceY) + 32}px`);
}
