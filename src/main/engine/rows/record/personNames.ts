// Whether the name on a patient's pane is the one that was asked for.
import { type Echo, withoutAccents } from "./echoes.ts";

/** One word of a name, in parts: a hyphen makes one word of several. */
type Word = string[];

const TITLES = ["mr", "mrs", "ms", "miss", "mx", "dr", "mstr", "master", "mme", "mlle"];

/** For whoever must be sure: the pane shows a last and a first name of the request, in any order and among any others. */
export function paneNameEcho(requestedName: string, paneName: string): Echo {
  const [asked, shown] = [wordsOf(requestedName), wordsOf(paneName)];
  // Who was asked for by a number has no name to compare.
  const isNumber = asked.length < 2 && /\d/.test(requestedName);
  if (!requestedName.trim() || isNumber || shown.length === 0) return "none";
  const isShown = (part = "") => shown.flat().includes(part);
  const first = asked.slice(0, -1).flat().find(isLong);
  const last = asked.at(-1)?.findLast(isLong);
  return isShown(first) && isShown(last) && !halveAFirstName(...spelledOut(asked, shown)) ? "match" : "mismatch";
}

/** For whoever warns a person: a name that is only cut short, on either side, is no other one. */
export function isAnothersName(requestedName: string, paneName: string): boolean {
  if (paneNameEcho(requestedName, paneName) !== "mismatch") return false;
  const [asked, shown] = spelledOut(wordsOf(requestedName), wordsOf(paneName));
  const holds = (whole: Word, word: Word) => word.every((part) => whole.includes(part));
  const isThere = (word: Word) => shown.some((other) => holds(other, word) || holds(word, other));
  return !asked.every(isThere) || halveAFirstName(asked, shown);
}

/** Jean is not Jean-Pierre, nor is Marie-Ève Marie-Josée. Of a double last name, agendas and charts often show half. */
function halveAFirstName(asked: Word[], shown: Word[]): boolean {
  const isHalved = (name: Word[], other: Word[]) => {
    const firstNames = other.slice(0, -1).flat();
    return name.some((word, at) => {
      const isFirstName = at < name.length - 1 || word.some((part) => firstNames.includes(part));
      const isThere = (part: string) => other.flat().includes(part);
      return isFirstName && word.some(isThere) && !word.every(isThere);
    });
  };
  return isHalved(asked, shown) || isHalved(shown, asked);
}

/** An initial stands for a word of the other name that begins with it, and that isn't in its own name already. */
function spelledOut(asked: Word[], shown: Word[]): [Word[], Word[]] {
  const spell = (name: Word[], other: Word[]) => {
    const isMeant = (initial: string) => (part: string) => part[0] === initial && !name.flat().includes(part);
    return name.map((word) =>
      word.flatMap((part) => (isLong(part) ? part : (other.find((one) => one.some(isMeant(part))) ?? part))),
    );
  };
  return [spell(asked, shown), spell(shown, asked)];
}

/** The last name comes last, whichever way it was written. Titles, numbers and middle initials tell nobody apart. */
function wordsOf(name: string): Word[] {
  const words = withoutAccents(name)
    .toLowerCase()
    .replace(/\p{Pd}/gu, "-")
    // "M. Tremblay" is a Monsieur; in "Tremblay, M." it is an initial.
    .replace(/^\s*m\.?\s/, "")
    .replace(/^([^,]*),(.*)$/s, "$2 $1")
    // "O'Dell" is often written "O Dell", and "Dell".
    .replace(/\b[a-z]['’]/g, "")
    .split(/[^a-z0-9-]+/)
    .map((word) => word.split("-").filter(Boolean))
    .filter((word) => word.length > 0 && !TITLES.includes(word.join("-")) && !/\d/.test(word.join("")));
  const long = words.filter((word) => word.some(isLong));
  return long.length > 1 ? long : words;
}

function isLong(part: string): boolean {
  return part.length > 1;
}
