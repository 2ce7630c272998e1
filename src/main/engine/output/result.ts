import { parseJsonObject } from "../../../shared/json.ts";

type JsonObject = Record<string, unknown>;

/** A chatty engine without a result must not hold up the program. */
const MAX_CHARACTERS_SEARCHED = 50_000_000;

/** An engine command's result: the last complete JSON object on its standard output. */
export function parseLastJsonObject(output: string): JsonObject | null {
  const stdout = withoutCutOffObject(output.trimEnd());
  let searched = 0;
  let end = stdout.lastIndexOf("}");
  while (end >= 0 && searched < MAX_CHARACTERS_SEARCHED) {
    const start = openingBrace(stdout, end);
    const object = start >= 0 ? parseJsonObject(stdout.slice(start, end + 1)) : null;
    if (object) return object;
    searched += end - start;
    end = end === 0 ? -1 : stdout.lastIndexOf("}", end - 1);
  }
  return null;
}

/** The result of the commands that print nothing but it: everything from the first opening to the last closing brace. */
export function parseWholeJsonObject(stdout: string): JsonObject | null {
  const start = stdout.indexOf("{");
  return start < 0 ? null : parseJsonObject(stdout.slice(start, stdout.lastIndexOf("}") + 1));
}

/**
 * The whole objects inside one that was cut off are its parts, and a part may say "success" of a run that failed. Such
 * an object begins the last line, or the line under which all the rest is indented.
 */
function withoutCutOffObject(text: string): string {
  for (const start of [text.lastIndexOf("\n{") + 1, text.lastIndexOf("\n") + 1]) {
    const rest = text.slice(start).trimStart();
    if (rest.startsWith("{") && !/\n\S/.test(rest) && !firstBraceCloses(rest)) return text.slice(0, start);
  }
  return text;
}

function firstBraceCloses(text: string): boolean {
  let depth = 0;
  let inString = false;
  for (let at = 0; at < text.length; at += 1) {
    const char = text[at];
    if (char === '"') inString = !inString;
    else if (inString && char === "\\") at += 1;
    else if (!inString && char === "{") depth += 1;
    else if (!inString && char === "}") depth -= 1;
    if (depth === 0) return true;
  }
  return false;
}

/** Looks left from a closing brace for its partner; -1 when there is none. */
function openingBrace(text: string, end: number): number {
  let depth = 0;
  let inString = false;
  for (let at = end; at >= 0; at -= 1) {
    const char = text[at];
    if (char === '"') {
      if (!inString || !isEscaped(text, at)) inString = !inString;
    } else if (!inString && char === "}") {
      depth += 1;
    } else if (!inString && char === "{") {
      depth -= 1;
      if (depth === 0) return at;
    }
  }
  return -1;
}

function isEscaped(text: string, at: number): boolean {
  let backslashes = 0;
  while (text[at - 1 - backslashes] === "\\") backslashes += 1;
  return backslashes % 2 === 1;
}
