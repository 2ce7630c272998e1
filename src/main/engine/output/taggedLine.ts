/** The JSON object that follows a tag at the start of a line; null for any other line. */
export function taggedObject(line: string, tag: string): Record<string, unknown> | null {
  const text = line.trim();
  if (!text.startsWith(`${tag} `)) return null;
  try {
    const value: unknown = JSON.parse(text.slice(tag.length));
    return typeof value === "object" && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : null;
  } catch {
    return null;
  }
}

/** Engine text made fit to show: control characters become blanks, blank runs one blank. */
export function shownText(value: unknown, max = 2000): string {
  if (typeof value !== "string") return "";
  return value
    .replace(/[\p{Cc}\s]+/gu, " ")
    .trim()
    .slice(0, max);
}
