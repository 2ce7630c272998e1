import { isJsonObject } from "../../../shared/json.ts";
import { parseEngineJson } from "../rows/engineRow.ts";

type JsonObject = Record<string, unknown>;

/** A chatty engine without a result must not hold up the program. */
const MOST_SEARCHED_IN_VAIN = 20_000_000;

/**
 * An engine command's result: the last complete JSON object on its standard output. No object inside one that was cut
 * off counts, since a part may say "success" of a run that failed.
 */
export function parseLastJsonObject(stdout: string): JsonObject | null {
  // As long as the output, and without a quotation mark that doesn't end its text.
  const plain = stdout.replace(/\\./g, "__");
  let last: JsonObject | null = null;
  let inVain = 0;
  let start = plain.indexOf("{");
  while (start >= 0 && inVain < MOST_SEARCHED_IN_VAIN) {
    const { end, isWhole } = objectAt(plain, start);
    let next = end;
    if (isWhole) {
      last = objectIn(stdout.slice(start, end)) ?? last;
    } else {
      inVain += end - start;
      // What was printed after a cut-off object may read like more of it, but begins a line.
      const line = plain.slice(start, end).indexOf("\n{");
      if (line >= 0) next = start + line;
    }
    start = plain.indexOf("{", next);
  }
  return start < 0 ? last : null;
}

/** The result of the commands that print nothing but it: everything from the first opening to the last closing brace. */
export function parseWholeJsonObject(stdout: string): JsonObject | null {
  const start = stdout.indexOf("{");
  return start < 0 ? null : objectIn(stdout.slice(start, stdout.lastIndexOf("}") + 1));
}

function objectIn(text: string): JsonObject | null {
  const value = parseEngineJson(text);
  return isJsonObject(value) ? value : null;
}

/** What may stand in JSON: a bracket that opens, one that closes, or anything else. A text may lack its end. */
const TOKEN = /\s*(?:([{[])|([}\]])|[:,]|"[^"\r\n]*"?|-?(?:\d[\d.eE+-]*|Infinity)|NaN|true|false|null)/y;

/** Where the object that begins at `start` ends, or where it can't go on. */
function objectAt(text: string, start: number): { end: number; isWhole: boolean } {
  let depth = 0;
  let end = start;
  TOKEN.lastIndex = start;
  for (let token = TOKEN.exec(text); token; token = TOKEN.exec(text)) {
    end = TOKEN.lastIndex;
    if (token[1]) depth += 1;
    if (token[2]) depth -= 1;
    if (depth === 0) return { end, isWhole: true };
  }
  return { end, isWhole: false };
}
