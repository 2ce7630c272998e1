import { parseJsonObject } from "../../../shared/json.ts";

/** The JSON object that follows a tag at the start of a line; null for any other line. */
export function taggedObject(line: string, tag: string): Record<string, unknown> | null {
  const text = line.trim();
  return text.startsWith(`${tag} `) ? parseJsonObject(text.slice(tag.length)) : null;
}

/** Engine text made fit to show: control characters become blanks, blank runs one blank. */
export function shownText(value: unknown, max = 2000): string {
  if (typeof value !== "string") return "";
  return value
    .replace(/[\p{Cc}\s]+/gu, " ")
    .trim()
    .slice(0, max);
}
