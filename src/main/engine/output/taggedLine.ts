import { parseJsonObject } from "../../../shared/json.ts";

/** The JSON object that follows a tag at the start of a line; null for any other line. */
export function taggedObject(line: string, tag: string): Record<string, unknown> | null {
  const text = line.trim();
  return text.startsWith(`${tag} `) ? parseJsonObject(text.slice(tag.length)) : null;
}
