/** Orders texts by their code units, the same in every language; ISO times thereby come in the order of time. */
export function compareTexts(a: string, b: string): number {
  return Number(a > b) - Number(a < b);
}
