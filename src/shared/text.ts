// Making a text fit to show.

/** Every run of white space as one blank, and none at the ends. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** One line of at most `max` characters, and "…" where more was cut. */
export function clip(text: string, max = 80): string {
  const line = oneLine(text);
  return line.length > max ? `${cut(line, max)}…` : line;
}

/** The first characters, and never half of one: the model service refuses a request that holds one. */
export function cut(text: string, max: number): string {
  return text.slice(0, max).replace(/[\ud800-\udbff]$/, "");
}

/** Text from outside on one line, without control characters, and at most so long. Empty for what is no text. */
export function shownText(value: unknown, max = 2000): string {
  if (typeof value !== "string") return "";
  return value
    .replace(/[\p{Cc}\s]+/gu, " ")
    .trim()
    .slice(0, max);
}

/** What shapes the emoji or the letter before it. Latin letters need none, and nobody would see one there. */
const JOINER =
  /(?<=\p{Emoji})\ufe0f|(?<=[\p{Emoji}\ufe0f])\u200d(?=\p{Emoji})|(?<=[[\p{L}\p{M}]--\p{Script=Latin}])[\u200c\u200d]/v;
const UNSEEN = RegExp(`(?!${JOINER.source})[\\p{Default_Ignorable_Code_Point}[\\p{Cc}--[\\t\\n\\r]]]`, "gv");

/** Without the letters that no screen shows. A model reads them all the same. */
export function withoutUnseen(text: string): string {
  return text.replace(UNSEEN, "");
}

export function capitalised(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** "1 slot", "2 slots". */
export function counted(count: number, one: string, several = `${one}s`): string {
  return `${count} ${count === 1 ? one : several}`;
}
