// Whether the name on a patient's pane is the one that was asked for.
import { withoutAccents } from "../../../base/texts/withoutAccents.ts";
import type { Echo } from "./echoes.ts";

/** The words of a name, the last name last. A hyphen makes one word of several parts. */
type Name = string[][];

const TITLES = ["mr", "mrs", "ms", "miss", "mx", "dr", "dre", "mstr", "master", "mme", "madame", "mlle", "monsieur"];
/** In "Tremblay Jean-Pierre" nothing else tells the first name from a double last name. */
const FIRST_HALVES = ["anne", "charles", "jean", "louis", "marc", "marie", "pierre"];
const NICKNAME = /(?<!\p{L})["'“‘(](\p{L}[\p{L}-]+)["'”’)]/u;

/** For whoever must be sure: the pane shows the last and the first name of the request, in any order and among others. */
export function paneNameEcho(requestedName: string, paneName: string): Echo {
  // Who was asked for by a number has no name to compare.
  const isNumber = readName(requestedName).length < 2 && /\d/.test(requestedName);
  if (!requestedName.trim() || isNumber || readName(paneName).length === 0) return "none";
  return likeness(requestedName, paneName) === "same" ? "match" : "mismatch";
}

/** For whoever warns a person: a name that is only cut short, on either side, is no other one. */
export function isAnothersName(requestedName: string, paneName: string): boolean {
  return paneNameEcho(requestedName, paneName) === "mismatch" && likeness(requestedName, paneName) === "another's";
}

function likeness(requestedName: string, paneName: string) {
  const found = spellings(requestedName).flatMap((asked) => spellings(paneName).map((shown) => compare(asked, shown)));
  return (["same", "cut short"] as const).find((one) => found.includes(one)) ?? "another's";
}

/** Strikes out what both names have, and compares what is left of them. */
function compare(asked: Name, shown: Name): "same" | "cut short" | "another's" {
  const common = wholeWordsIn(shown, asked).filter((part) => wholeWordsIn(asked, shown).includes(part));
  const restOf = (name: Name) => name.filter((word) => !word.some((part) => common.includes(part)));
  const [missing, added] = [restOf(asked), restOf(shown)];
  if (common.length === 0 || !mayBeOne(missing, added)) return "another's";

  const [first, ...others] = asked.filter((word) => word.some(isLong));
  const isShown = (part = "") => shown.flat().includes(part);
  // "R. Garcia Lopez" may be Roberto or Rosa.
  const isGuess = !asked[0]?.some(isLong) && added.flat().some(isLong);
  if (isShown(first?.find(isLong)) && isShown(others.flat().findLast(isLong)) && !isGuess) return "same";
  return missing.length > 0 && added.length === 0 ? "another's" : "cut short";
}

/**
 * The parts of a name's words that stand whole in the other one: "Jean-Pierre St-Onge" holds no "St-Pierre". Of a double
 * last name, half is enough.
 */
function wholeWordsIn(other: Name, name: Name): string[] {
  const [last = [], half = []] = [name.at(-1), other.at(-1)];
  const isHalved = half.every((part) => last.includes(part)) && !FIRST_HALVES.includes(last[0] ?? "");
  const row = ` ${other.flat().join(" ")} `;
  const isThere = (word: string[]) => row.includes(` ${word.join(" ")} `) || (word === last && isHalved);
  return name.filter(isThere).flat().filter(isLong);
}

/** Part by part, as far as both go on. An initial may stand for Jean-Pierre, but Jean is somebody else. */
function mayBeOne(one: Name, other: Name): boolean {
  const [parts, others] = [one.flat(), other.flat()];
  const isHalf = (half: string[], [whole = []]: Name) => half.some(isLong) && half.length < whole.length;
  if (isHalf(parts, other) || isHalf(others, one)) return false;
  return parts.every((part, at) => {
    const twin = others[at] ?? part;
    return part === twin || (part[0] === twin[0] && !(isLong(part) && isLong(twin)));
  });
}

/** Whoever has a nickname goes by it or by the first name. "L'Heureux" may stand as "LHEUREUX". */
function spellings(name: string): Name[] {
  return [name, name.replace(/(?<=\p{L})['’](?=\p{L})/gu, "")].flatMap((spelling) => {
    const words = readName(spelling.replace(NICKNAME, " "));
    const nickname = readName(NICKNAME.exec(spelling)?.[1] ?? "");
    if (nickname.length === 0) return [words];
    const byNickname = [...nickname, ...words.slice(-1)];
    return words.length > 1 ? [words, byNickname] : [byNickname];
  });
}

/** Titles and numbers tell nobody apart. */
function readName(name: string): Name {
  return (
    withoutAccents(name)
      .toLowerCase()
      // "J.-P." is one word.
      .replace(/\.?\p{Pd}/gu, "-")
      // "M. Tremblay" is a Monsieur; in "Tremblay, M." it is an initial.
      .replace(/^\s*m\.?\s/, "")
      // In "Garcia Lopez, M." no word but the initial is a first name.
      .replace(/^[^,]+(?=,(?:[\s.-]*\b[a-z]\b)+[\s.]*$)/, (lastName) => lastName.trim().replace(/\s+/g, "-"))
      .replace(/^([^,]*),(.*)$/s, "$2 $1")
      .replace(/\bsaint(?=e?\b)/g, "st")
      // "O'Dell" is often written "O Dell", and "Dell".
      .replace(/\b[a-z]['’]/g, "")
      .split(/[^a-z0-9-]+/)
      .map((word) => word.split("-").filter(Boolean))
      .filter((word) => word.length > 0 && !TITLES.includes(word.join("-")) && !/\d/.test(word.join("")))
  );
}

function isLong(part: string): boolean {
  return part.length > 1;
}
