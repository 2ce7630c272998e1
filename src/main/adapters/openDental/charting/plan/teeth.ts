export type Notation = "FDI" | "Universal";

/** A tooth as the web app names it, in Open Dental's numbers from 1 to 32. Primary teeth have none there. */
export function toUniversal(tooth: number, notation: Notation): number | null {
  if (notation === "Universal") return tooth >= 1 && tooth <= 32 ? tooth : null;
  const place = tooth % 10;
  if (place < 1 || place > 8) return null;
  const quadrants = [9 - place, 8 + place, 25 - place, 24 + place];
  return quadrants[Math.floor(tooth / 10) - 1] ?? null;
}

/** An incisor or a canine. */
export function isAnteriorUni(tooth: number): boolean {
  return (tooth >= 6 && tooth <= 11) || (tooth >= 22 && tooth <= 27);
}

export function isPremolarUni(tooth: number): boolean {
  return [4, 5, 12, 13, 20, 21, 28, 29].includes(tooth);
}

const SURF_ORDER = "MOIDBFL";

/** The letters of these surfaces as Open Dental writes them. A surface that it doesn't know has none. */
export function buildSurf(surfaces: string[], isAnterior: boolean): string {
  const letters = surfaces.map((surface) => surfLetter(surface, isAnterior));
  return [...SURF_ORDER].filter((letter) => letters.includes(letter)).join("");
}

function surfLetter(surface: string, isAnterior: boolean): string | undefined {
  switch (surface) {
    case "mesial":
      return "M";
    case "distal":
      return "D";
    case "lingual":
      return "L";
    // Claims leave out an F on a back tooth.
    case "facial":
    case "buccal":
      return isAnterior ? "F" : "B";
    case "incisal":
      return "I";
    case "occlusal":
      return isAnterior ? "I" : "O";
  }
}

/** A primary tooth in Universal notation. */
export function isPrimaryLetter(tooth: string): boolean {
  return /^[A-T]$/i.test(tooth);
}

/** An incisor or a canine of the primary teeth, in either notation. */
export function isAnteriorPrimary(tooth: string): boolean {
  return /^([5-8][1-3]|[C-HM-R])$/i.test(tooth);
}
