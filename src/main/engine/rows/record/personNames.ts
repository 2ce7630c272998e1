// Whether the name on a patient's pane is the one that was asked for.
import { type Echo, withoutAccents } from "./echoes.ts";

/** One word of a name, in parts: a hyphen makes one word of several. */
type Word = string[];

const TITLES = ["mr", "mrs", "ms", "miss", "mx", "dr", "dre", "mstr", "master", "mme", "madame", "mlle", "monsieur"];
/** What double first names begin with, also where nothing else tells them from a last name. */
const FIRST_HALVES = ["anne", "charles", "jean", "louis", "marc", "marie", "pierre"];
const NICKNAME = /(?<!\p{L})["'“‘(](\p{L}[\p{L}-]+)["'”’)]/u;

/** For whoever must be sure: the pane shows a last and a first name of the request, in any order and among any others. */
export function paneNameEcho(requestedName: string, paneName: string): Echo {
  const [asked, shown] = [wordsOf(requestedName), wordsOf(paneName)];
  // Who was asked for by a number has no name to compare.
  const isNumber = asked.length < 2 && /\d/.test(requestedName);
  if (!requestedName.trim() || isNumber || shown.length === 0) return "none";
  return underAnyName(requestedName, paneName, showsBothNames) ? "match" : "mismatch";
}

/** For whoever warns a person: a name that is only cut short, on either side, is no other one. */
export function isAnothersName(requestedName: string, paneName: string): boolean {
  return (
    paneNameEcho(requestedName, paneName) === "mismatch" && !underAnyName(requestedName, paneName, showsAllThatWasAsked)
  );
}

function underAnyName(asked: string, shown: string, fits: (asked: Word[], shown: Word[]) => boolean): boolean {
  return namesOf(asked).some((one) => namesOf(shown).some((other) => fits(one, other)));
}

/** Whoever has a nickname goes by it or by the first name. "L'Heureux" may stand as "LHEUREUX". */
function namesOf(name: string): Word[][] {
  const joined = name.replace(/(?<=\p{L})['’](?=\p{L})/gu, "");
  return (joined === name ? [name] : [name, joined]).flatMap((spelling) => {
    const words = wordsOf(spelling.replace(NICKNAME, " "));
    const nickname = wordsOf(NICKNAME.exec(spelling)?.[1] ?? "");
    if (nickname.length === 0) return [words];
    const byNickname = [...nickname, ...words.slice(-1)];
    return words.length > 1 ? [words, byNickname] : [byNickname];
  });
}

function showsBothNames(asked: Word[], shown: Word[]): boolean {
  const isShown = (part = "") => shown.flat().includes(part);
  const words = withoutInitials(asked);
  const first = words.slice(0, -1).flat().find(isLong);
  const last = words.at(-1)?.findLast(isLong);
  return isShown(first) && isShown(last) && !isSomebodyElse(asked, shown);
}

function showsAllThatWasAsked(asked: Word[], shown: Word[]): boolean {
  const [words, others] = spelledOut(withoutInitials(asked), shown);
  return !saysMore(words, withoutInitials(others)) && !isSomebodyElse(asked, shown);
}

function isSomebodyElse(asked: Word[], shown: Word[]): boolean {
  const [words, others] = spelledOut(asked, shown);
  // Marie Ève is not Marie Josée, nor is John Smith Jr. John Smith Sr.
  if (saysMore(words, others) && saysMore(others, words)) return true;
  return halveAFirstName(...spelledOut(withoutInitials(asked), withoutInitials(shown)));
}

/** Whether a word of the name isn't in the other one, not even by half. */
function saysMore(name: Word[], other: Word[]): boolean {
  const holds = (whole: Word, word: Word) => word.every((part) => whole.includes(part));
  return !name.every((word) => other.some((one) => holds(one, word) || holds(word, one)));
}

/** Jean is not Jean-Pierre, nor is Marie-Ève Marie-Josée. Of a double last name, agendas and charts often show half. */
function halveAFirstName(asked: Word[], shown: Word[]): boolean {
  const isHalved = (name: Word[], other: Word[]) => {
    const firstNames = other.slice(0, -1).flat();
    return name.some((word, at) => {
      const isFirstName =
        at < name.length - 1 || FIRST_HALVES.includes(word[0] ?? "") || word.some((part) => firstNames.includes(part));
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

/** The last name comes last, whichever way it was written. Titles and numbers tell nobody apart. */
function wordsOf(name: string): Word[] {
  return (
    withoutAccents(name)
      .toLowerCase()
      .replace(/\p{Pd}/gu, "-")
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

/** Middle initials may be left out. */
function withoutInitials(words: Word[]): Word[] {
  const long = words.filter((word) => word.some(isLong));
  return long.length > 1 ? long : words;
}

function isLong(part: string): boolean {
  return part.length > 1;
}
