// Each pattern is written so that it takes a line of any length in one go. What no mark closes goes on to the line's
// end: the message was cut, or has further lines.
const DOUBLE_QUOTED = /"[^"\\]*(?:\\.[^"\\]*)*(?:"|\\?$)/g;
// An apostrophe inside a word, as in "don't" or "O'Brien", neither opens nor closes a quotation.
const SINGLE_QUOTED =
  /(?<![\p{L}\p{N}])'[^'\\]*(?:(?:\\.|(?<=[\p{L}\p{N}])'(?=[\p{L}\p{N}]))[^'\\]*)*(?:'(?![\p{L}\p{N}])|\\?$)/gu;
const IN_BACKTICKS = /`[^`]*(?:`|$)/g;

/** What a log line quotes may be a patient's name or note, so only the quotation marks stay. */
export function redactQuoted(line: string): string {
  return line.replace(DOUBLE_QUOTED, '"…"').replace(SINGLE_QUOTED, "'…'").replace(IN_BACKTICKS, "`…`");
}
