// An apostrophe inside a word, as in "don't" or "O'Brien", neither opens nor closes a quotation.
const SINGLE_QUOTED = /(?<![\p{L}\p{N}])'(?:[^'\\]|\\.|(?<=[\p{L}\p{N}])'(?=[\p{L}\p{N}]))*'(?![\p{L}\p{N}])/gu;

/** What a log line quotes may be a patient's name or note, so only the quotation marks stay. */
export function redactQuoted(line: string): string {
  return line
    .replace(/"(?:[^"\\]|\\.)*"/g, '"…"')
    .replace(SINGLE_QUOTED, "'…'")
    .replace(/`[^`]*`/g, "`…`");
}
