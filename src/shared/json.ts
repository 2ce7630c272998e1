// Reading JSON that somebody else wrote: any value may stand in any place.

/** What JSON writes in braces: neither null nor a list. */
export function isJsonObject(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

type Reviver = Parameters<typeof JSON.parse>[1];

/** Throws when the text is no JSON. The byte order mark that tools of Windows put first is no damage. */
export function jsonIn(text: string, reviver?: Reviver): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ""), reviver);
}

/** Undefined when the text is no JSON. */
export function parseJson(text: string, reviver?: Reviver): unknown {
  try {
    return jsonIn(text, reviver);
  } catch {
    return undefined;
  }
}

/** The object that a text holds; null when it is no JSON, or JSON of anything else. */
export function parseJsonObject(text: string): Record<string, unknown> | null {
  const value = parseJson(text);
  return isJsonObject(value) ? value : null;
}

/** The value when it is a text, else what is to stand in its place. */
export function textOr<T>(value: unknown, otherwise: T): string | T {
  return typeof value === "string" ? value : otherwise;
}

/** A field of JSON as text, empty when absent. `String` would throw for an object with a key "toString". */
export function asText(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

/** The value when it is a finite number, else what is to stand in its place. */
export function numberOr<T>(value: unknown, otherwise: T): number | T {
  return typeof value === "number" && Number.isFinite(value) ? value : otherwise;
}

/** A number, or a text that reads as one; null for all else. */
export function numberIn(value: unknown): number | null {
  const readable = typeof value === "number" || (typeof value === "string" && value.trim() !== "");
  return readable && Number.isFinite(Number(value)) ? Number(value) : null;
}

/** The same value with the keys of every object in order, at every depth. */
export function withSortedKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withSortedKeys);
  if (!isJsonObject(value)) return value;
  const keys = Object.keys(value).sort();
  return Object.fromEntries(keys.map((key) => [key, withSortedKeys(value[key])]));
}
